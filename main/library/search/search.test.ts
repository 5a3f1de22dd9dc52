import { afterAll, beforeEach, describe, expect, it } from 'vitest'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import type { SearchFilters } from '../../../packages/shared/search-filters.ts'
import { processorTime } from '../../../test/processor-time.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { mergeDesktopSmartSearchRankings } from './rank-fusion.ts'

const DAY = 86_400_000
const place = libraryFolder()
const library = place.open()
afterAll(place.remove)
beforeEach(() => library['store'].db.exec('DELETE FROM clipboard_items; DELETE FROM collection_items'))

const titles = (items: ClipboardListItem[]) => items.map(({ title }) => title)
const found = (query: string, filters: Partial<SearchFilters> = {}, limit?: number, offset?: number) =>
  titles(library.search({ query, ...filters }, limit, offset))
const meant = (query: string, filters: Partial<SearchFilters> = {}) =>
  titles(library.smartSearch({ query, ...filters }))

/** The first is the oldest. */
function store(...texts: string[]) {
  const start = Date.now() - texts.length
  return texts.map((text, at) => library.upsertItem(textClip(text, { createdAt: start + at }), start + at))
}

describe('search', () => {
  it('finds the clips that hold every word as a beginning, newest first', () => {
    store('Quarterly Report', 'a reminder', 'report of the quarter', 'Café')
    expect(found('re')).toEqual(['report of the quarter', 'a reminder', 'Quarterly Report'])
    expect(found('report quarter')).toEqual(['report of the quarter', 'Quarterly Report'])
    expect(found('cafe')).toEqual(['Café'])
    expect(found(' ')).toHaveLength(4)
    expect(found('re', {}, 1, 1)).toEqual(['a reminder'])
  })

  it('takes a long text as well, also of marks or in a script without spaces', () => {
    store('設定 の => 保存')
    for (const text of ['=> ', '設定 の '] as const) expect(found(text.repeat(3000))).toHaveLength(1)
    const started = processorTime()
    expect(found('a'.repeat(60_000))).toEqual([])
    expect(processorTime() - started).toBeLessThan(1500)
    const lines = Array.from({ length: 3000 }, (_, at) => String.fromCodePoint(0x4e00 + at)).join('\n')
    expect(found(`設定 ${lines}`)).toEqual([])
  })

  it('changes nothing: cards are read anew after every change', () => {
    store('meetings on Monday')
    const written = () => library['store'].get('SELECT total_changes() AS count')
    const before = written()
    expect(found('meetings mondays')).toHaveLength(1)
    expect(written()).toEqual(before)
  })

  it.each(['configuration', 'deployment', 'meeting', 'payment', 'running', 'security', 'keyboard'])(
    'finds %s from its first letter to its last',
    (word) => {
      store(`the ${word} of today`)
      const typed = [...word].map((_, at) => word.slice(0, at + 1))
      expect(typed.filter((part) => found(part).length === 0)).toEqual([])
    },
  )

  it.each([
    ['meetings', 'meet meets meeting'],
    ['study', 'studies studied studying'],
    ['studies', 'study studying'],
    ['hopes', 'hope hoped hoping'],
    ['running', 'run runs'],
    ['uses', 'use used using'],
    ['happy', 'happily happiness'],
    ['tries', 'try tried trying'],
    ['configured', 'configure configuration'],
    ['e-mails', 'e-mail'],
    ['réunions', 'réunion'],
    ['strasse', 'Straße Strasse'],
    ['großen', 'grossen'],
    ['nguyen', 'Nguyễn'],
    ['ежик', 'ежики ёжик'],
    ['ёжик', 'ежики ёжик'],
    ['αθηνα', 'ΑΘΗΝΑ Αθήνα'],
    ['трёхзвёздный', 'трёхзвёздный'],
    ['soren', 'Soren Søren'],
    ['Łodz', 'Lodz Łódź'],
  ])('finds other forms of %s', (word, forms) => {
    store(...forms.split(' '))
    expect(found(word).toSorted()).toEqual(forms.split(' ').toSorted())
  })

  it.each(['say "hi', 'a-b:c*', 'x OR y', 'AND', 'one\0two', '^(near)'])('reads %j as words', (text) => {
    store(text, 'nothing of it')
    expect(found(text)).toEqual([text])
  })

  it('finds words inside of phrases that are written without spaces', () => {
    store('東京タワーの写真', '写真を撮る tomorrow', '東京駅', 'photo')
    expect(found('写真')).toEqual(['写真を撮る tomorrow', '東京タワーの写真'])
    expect(found('タワー 写真')).toEqual(['東京タワーの写真'])
    expect(found('写真 - tom')).toEqual(['写真を撮る tomorrow'])
    expect(meant('写真 tom')).toEqual(['写真を撮る tomorrow'])
    expect(found('大阪')).toEqual([])
    store('Macの設定')
    expect(found('設定')).toEqual(['Macの設定'])
    store('การประชุมประจำปี', 'ภาษาไทย', 'ประจำ การชุม')
    expect(found('ประชุม')).toEqual(['การประชุมประจำปี'])
    expect(found('ไทย')).toEqual(['ภาษาไทย'])
  })

  it('finds the newest of many phrases with the same word inside', () => {
    store(...Array.from({ length: 300 }, (_, at) => `${String.fromCodePoint(0x5000 + at)}写真`))
    expect(found('写真')).toHaveLength(300)
  })

  it('finds links by their words, also where they are written in codes', () => {
    const links = ['https://a.example/My%20Report%20Final%E0.pdf', 'https://de.example/wiki/Stra%C3%9Fe']
    for (const url of links) library.upsertItem(textClip(url, { type: 'url', title: new URL(url).host }))
    expect(found('final')).toEqual(['a.example'])
    expect(found('straße')).toEqual(['de.example'])
    expect(found('%20Report')).toEqual(['a.example'])
  })

  it('finds marks and emoji that are searched on their own', () => {
    store('a => b', 'party 🎉 tonight', '🎉', 'plain')
    expect(found('🎉')).toEqual(['🎉', 'party 🎉 tonight'])
    expect(found('=>')).toEqual(['a => b'])
    expect(found('party - tonight')).toEqual(['party 🎉 tonight'])
  })

  it('agrees with itself however common the words are', () => {
    const count = 2600
    library['store'].transaction(() => {
      for (let at = 0; at < count; at++) {
        const rarity = `${at % 2 ? 'half' : ''} ${at % 300 ? '' : 'rare'} ${at < 1200 ? 'early' : ''}`
        library.upsertItem(textClip(`clip ${at} ${rarity}`, { createdAt: at }), at)
      }
      // Copied again: first in the timeline, early in the index.
      for (const at of [1, 4, 300]) library.bumpItem(library.search({ query: `clip ${at}` }).at(-1)!.id)
    })
    const all = library.search({ query: '' })
    for (const query of ['cli', 'ha', 'half', 'rare', 'early', 'ea', 'clip rare', 'half early']) {
      const matches = all.filter(({ title }) => query.split(' ').every((word) => title.includes(word)))
      for (const [limit, offset] of [
        [50, 0],
        [20, 30],
        [500, 100],
      ] as const)
        expect(found(query, {}, limit, offset)).toEqual(titles(matches).slice(offset, offset + limit))
    }
  })

  it('narrows by every filter', () => {
    const [mac, phone] = [
      { deviceId: 'm', devicePlatform: 'darwin' },
      { deviceId: 'p', devicePlatform: 'ios' },
    ]
    const code = { provenance: { kind: 'code' as const } }
    library.upsertItem(textClip('one', { metadata: mac, isFavorite: true }))
    library.upsertItem(textClip('two', { metadata: { ...phone, ...code }, isPinned: true }))
    library.upsertItem(textClip('https://example.com', { type: 'url', metadata: mac }))
    expect(found('', { collectionId: 'favorites' })).toEqual(['one'])
    expect(found('', { collectionId: 'pinned' })).toEqual(['two'])
    expect(found('', { collectionId: 'links' })).toEqual(['https://example.com'])
    expect(found('', { type: 'url', deviceId: 'm' })).toEqual(['https://example.com'])
    expect(found('t', { devicePlatforms: ['ios', 'android'] })).toEqual(['two'])
    expect(found('', { devicePlatforms: [], favoritesOnly: true })).toEqual(['one'])
    expect(found('', { kind: 'code' })).toEqual(['two'])
  })

  it('finds a sensitive clip by its title, which the index never sees', () => {
    library.upsertItem(textClip('Bank PIN', { metadata: { sensitive: true } }), 1)
    store('bank holiday')
    expect(found('bank')).toEqual(['bank holiday', 'Bank PIN'])
    expect(found('pin ba')).toEqual(['Bank PIN'])
    expect(library['store'].all("SELECT 1 FROM clipboard_items_fts WHERE clipboard_items_fts MATCH 'pin'")).toEqual([])
  })

  it('shows members whose clips are still on their way', () => {
    const { id } = library.createCollection('Trip')
    const [clip] = store('Ticket')
    library.addToCollection(id, clip!.id)
    library.upsertMembershipFromCloud({ collectionId: id, hash: 'far', title: 'Map.pdf', type: 'file', sortOrder: 9 })
    const inTrip = { collectionId: id }
    expect(found('', inTrip)).toEqual(['Map.pdf', 'Ticket'])
    expect(found('map', inTrip)).toEqual(['Map.pdf'])
    expect(found('', { ...inTrip, type: 'text' })).toEqual(['Ticket'])
    expect(found('', { ...inTrip, kind: 'code' })).toEqual([])
    expect(found('', inTrip, 1, 0)).toEqual(['Map.pdf'])
    expect(found('', inTrip, 10, 1)).toEqual(['Ticket'])
    expect(library.listPendingMemberships(id)).toEqual([
      { collectionId: id, hash: 'far', sortOrder: 9, deviceId: 'remote', title: 'Map.pdf', type: 'file' },
    ])
    const shown = () => [library.getCollections().find((one) => one.id === id)!.itemCount, found('', inTrip).length]
    expect(shown()).toEqual([2, 2])
    library.softDeleteItem(clip!.id)
    expect(shown()).toEqual([1, 1])
  })
})

describe('smart search', () => {
  const copied = (text: string, daysAgo: number, metadata = {}) => {
    const at = Date.now() - daysAgo * DAY
    library.upsertItem(textClip(text, { createdAt: at, metadata }), at)
  }

  it('puts the best answer before the newest', () => {
    copied('invoice 12', 3)
    library.upsertItem(textClip('a long text that ends with an invoice', { title: 'Text', preview: 'Text' }))
    expect(meant('invoice')).toEqual(['invoice 12', 'Text'])
  })

  it('finds what lies behind hundreds of newer matches', () => {
    copied('invoice of old', 40)
    library['store'].transaction(() => {
      for (let at = 0; at < 250; at++) copied(`invoice ${at}`, at / 250)
    })
    expect(titles(library.smartSearch({ query: 'invoice last month' }, 50))).toEqual(['invoice of old'])
  })

  it('leaves out no clip that holds what was typed', () => {
    const story = `${'They sailed on. '.repeat(20)}At last a lighthouse`
    library.upsertItem(textClip(story, { title: 'Story', preview: 'They sailed on' }))
    library.upsertItem({ type: 'image', title: 'Image', content: '', hash: 'i', metadata: { ocrText: 'Больница' } })
    copied('Sunday roast recipe', 2)
    copied('Ein Sonntagsbraten', 3)
    expect(meant('ligh')).toEqual(['Story'])
    expect(meant('боль')).toEqual(['Image'])
    expect(meant('sunday roast recipe')[0]).toBe('Sunday roast recipe')
    expect(meant('sonntagsbr')).toEqual(['Ein Sonntagsbraten'])
  })

  it.each([599, 1500])('goes through all %i clips of a search, each once', (count) => {
    library.together(() => {
      for (let at = 0; at < count; at++) copied(`${at % 7 ? 'a note on' : ''} coffee ${at}`, at / 50)
    })
    const seen: string[] = []
    for (let offset = 0; ; offset += 50) {
      const page = library.smartSearch({ query: 'coffee' }, 50, offset)
      seen.push(...page.map(({ id }) => id))
      if (page.length < 50) break
    }
    expect([seen.length, new Set(seen).size]).toEqual([count, count])
  })

  it('lets go of what a query asks too much of, step by step', () => {
    copied('lunch', 1 + 1e-6) // A tenth of a second before dinner.
    copied('dinner', 1)
    copied('breakfast', 5)
    expect(meant('yesterday')).toEqual(['dinner', 'lunch'])
    expect(meant('receipt yesterday')).toEqual([])
    expect(meant('lunch photo')).toEqual([])
    expect(meant('supper')).toEqual([])
    expect(meant('the lunch')).toEqual(['lunch'])
    expect(meant('lunch from figma')).toEqual(['lunch'])
    expect(meant('from figma')).toEqual([])
    library.upsertItem(textClip('https://example.com', { type: 'url', sourceApp: 'Slack' }))
    expect(meant('from slack')).toEqual(['https://example.com'])
  })

  it('lets no clip that happens to hold the words stand for all that they mean', () => {
    for (const text of ['inside', 'outside']) library.upsertItem(textClip(text, { sourceApp: 'Mousepad' }))
    copied('in mousepad', 2)
    copied('in the notes', 3)
    expect(meant('in mousepad').toSorted()).toEqual(['in mousepad', 'inside', 'outside'])
    expect(meant('in the')).toEqual(['in the notes'])
    copied('what came from a friend, and a report', 3, { sourceApp: 'Discord' })
    copied('the report', 2, { sourceApp: 'Discord' })
    expect(meant('report from discord')[0]).toBe('the report')

    const code = { provenance: { kind: 'code' as const } }
    copied('import a from code', 1, code)
    copied('let a = 1', 1, code)
    copied('let b = 2', 5, code)
    expect(meant('code from yesterday').toSorted()).toEqual(['import a from code', 'let a = 1'])
    expect(meant('code').toSorted()).toEqual(['import a from code', 'let a = 1', 'let b = 2'])
    expect(meant('import code')).toEqual(['import a from code'])

    for (const name of ['plan.pdf', 'plan.zip']) library.upsertItem(textClip(name, { type: 'file' }))
    expect(meant('pdf')).toEqual(['plan.pdf'])
    expect(meant('file').toSorted()).toEqual(['plan.pdf', 'plan.zip'])
  })

  it('lists all clips of a time, and of those with words beside it all that hold them', () => {
    const now = new Date(2026, 1, 12, 15).getTime() // A Thursday.
    const copiedOn = (day: number, text: string, again = day) => {
      const [createdAt, updatedAt] = [day, again].map((date) => new Date(2026, 1, date, 12).getTime())
      library.upsertItem(textClip(text, { createdAt, updatedAt, sourceApp: 'Mail' }), createdAt)
    }
    copiedOn(2, 'seen last week')
    copiedOn(3, 'error from last Tuesday')
    copiedOn(4, 'milk')
    copiedOn(10, 'TypeError: x')
    copiedOn(10, 'an error')
    copiedOn(10, 'bread')
    copiedOn(1, 'an old error', 10)
    const asked = (query: string) => titles(library.smartSearch({ query }, 50, 0, now))
    expect(asked('last week')).toEqual(['milk', 'error from last Tuesday', 'seen last week', 'an old error'])
    expect(asked('the error from Tuesday').toSorted()).toEqual(['TypeError: x', 'an error', 'an old error'])
    expect(asked('bread on Monday')).toEqual([])
  })

  it.each([
    ['workspace folder', 'let createWorkspaceFolder'],
    ['error', 'TypeError: x'],
    ['request', 'XMLHttpRequest'],
    ['c++', 'C/C++ in short'],
    ['c#', 'C# in short'],
    ['wifi', 'the Wi-Fi'],
    ['wi-fi', 'a WIFI'],
    ['obrien', 'O’Brien'],
  ])('finds by %s the name that holds it', (query, text) => {
    store(text, 'cats and folders', 'a cup')
    library.upsertItem(textClip(`${text}, secret`, { metadata: { sensitive: true } }))
    expect(found(query)).toEqual([`${text}, secret`, text])
  })

  it('finds a day that a text mentions when nothing was copied on it', () => {
    copied('receipt for the flight', 0, {
      provenance: { kind: 'receipt', mentionedDates: [Date.now() - 9 * DAY] },
    })
    expect(meant('receipt last week')).toEqual(['receipt for the flight'])
  })
})

it('joins the ranking of words with that of meaning', () => {
  const [a, b, c] = store('a', 'b', 'c') as [ClipboardListItem, ClipboardListItem, ClipboardListItem]
  const merged = mergeDesktopSmartSearchRankings(
    [a, b],
    [
      { ...b, score: 0.5 },
      { ...c, score: 0.9 },
    ],
    'word',
    10,
  )
  expect(merged).toEqual([b, a, c])
  expect(mergeDesktopSmartSearchRankings([a, b], [{ ...c, score: 0.9 }], 'red car', 1)).toEqual([c])
  expect(mergeDesktopSmartSearchRankings([a, b], [{ ...c, score: 0.9 }], ' ', 1)).toEqual([a])
})
