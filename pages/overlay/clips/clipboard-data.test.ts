import { describe, expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../packages/shared/app-settings.ts'
import { until } from '../../../test/until.ts'
import { installBridgeHere, PageCore, type CoreOptions } from '../../../test/page-core.ts'
import { sampleClips } from '../../../test/sample-library.ts'
import { INITIAL_FIRST_ITEM_INDEX, isSidebar, useAppStore } from '../../store/app-store.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { createClipList } from './clipboard-data.ts'
import { deleteWithUndo, flushPendingDelete } from './pending-delete.ts'
import { waitForShelf } from './shelf-view.ts'
import { endListAfterEach } from './started-list.ts'

const store = useAppStore
const selectedId = () => selectedIdOf(store.getState())
const ids = () => store.getState().items.map((item) => item.id)
const clipIds = (from: number, to: number) => Array.from({ length: to - from }, (_, place) => `clip-${from + place}`)

const endAfterTest = endListAfterEach()

async function startList(options: CoreOptions = {}) {
  const core = new PageCore({ clips: sampleClips(600), ...options })
  const push = installBridgeHere(core)
  const list = createClipList()
  store.setState({ isOverlayVisible: true })
  endAfterTest(list.start())
  const settled = () => until(() => expect(store.getState().isLoading).toBe(false))
  await settled()
  return { core, push, list, settled }
}

test.each([
  [
    'a long scroll',
    async (list: ReturnType<typeof createClipList>) => {
      for (let page = 0; page < 7; page++) await list.loadMore()
      store.getState().setChosenId('clip-200')
    },
  ],
  ['a search', async () => store.getState().setSearchQuery('clip')],
  ['marking a clip', async () => store.setState({ selectedIds: new Set(['clip-3']) })],
] as const)('opens on what was copied while it was hidden, also after %s', async (_name, before) => {
  const { core, push, list, settled } = await startList()
  await before(list)
  store.getState().setOverlayVisible(false)
  const clip = { ...sampleClips(1)[0]!, id: 'new', createdAt: Date.now(), updatedAt: Date.now() }
  core.clips = [clip, ...core.clips]
  push('clipboard:new', clip)
  await settled()
  await until(() => expect(ids()[0]).toBe('new'))
  expect(selectedId()).toBe('new')
  expect(store.getState().searchQuery).toBe('')
})

test('after a search the newest clip is selected, not the first of the page kept from before', async () => {
  const { core, settled } = await startList()
  store.getState().setSearchQuery('clip')
  await until(() => expect(core.callsOf('clipboard:search')).toHaveLength(2))
  await settled()
  core.clips = [{ ...sampleClips(1)[0]!, id: 'new' }, ...core.clips]
  store.getState().setSearchQuery('')
  await until(() => expect(ids()[0]).toBe('new'))
  expect(selectedId()).toBe('new')
})

test('keys wait for what the core has now while a page seen before stands there', async () => {
  const { core } = await startList()
  const search = async (query: string) => {
    store.getState().setSearchQuery(query)
    expect(await waitForShelf()).toBe(true)
    return selectedId()
  }
  expect([await search('coffee'), await search('')]).toEqual(['clip-14', 'clip-0'])
  core.clips = core.clips.toSorted((a, b) => Number(b.id === 'clip-21') - Number(a.id === 'clip-21'))
  expect(await search('coffee')).toBe('clip-21')
})

test.each([
  [2, clipIds(0, 150)],
  [6, clipIds(100, 350)],
])('a refresh leaves the user where they have scrolled to (%d pages on)', async (pages, loaded) => {
  const { core, push, list, settled } = await startList()
  for (let page = 0; page < pages; page++) await list.loadMore()
  push('clipboard:refresh')
  await settled()
  expect(ids()).toEqual(loaded)
  await list.loadMore()
  expect(ids().at(-1)).toBe(`clip-${Number(loaded.at(-1)!.slice(5)) + 50}`)

  core.clips = core.clips.slice(0, 10)
  push('clipboard:refresh')
  await until(() => expect(ids()).toEqual(clipIds(0, 10)))
})

test('marks go with what leaves the list, so that no action takes clips out of sight', async () => {
  const { core, push, list, settled } = await startList()
  const marks = () => [...store.getState().selectedIds]
  for (let page = 0; page < 5; page++) await list.loadMore()
  store.setState({ selectedIds: new Set(['clip-1', 'clip-299']) })
  push('clipboard:deleted', ['clip-2'])
  expect(marks()).toEqual(['clip-1', 'clip-299'])

  store.setState({ selectedIds: new Set(['clip-60', 'clip-70', 'clip-80']), chosenId: 'clip-80' })
  core.clips = core.clips.filter(({ id }) => id !== 'clip-80')
  push('collections:updated')
  await settled()
  expect([marks(), selectedId()]).toEqual([['clip-60', 'clip-70'], 'clip-70'])

  store.getState().setSelectedCollectionId('pinned')
  expect(marks()).toEqual([])
})

describe('paging', () => {
  test('slides a window of 250 clips down the results and back without losing one', async () => {
    const { list } = await startList()
    for (let page = 0; page < 4; page++) await list.loadMore()
    expect(ids()).toEqual(clipIds(0, 250))
    expect(store.getState()).toMatchObject({ firstItemIndex: INITIAL_FIRST_ITEM_INDEX, hasNewer: false })

    await list.loadMore()
    expect(ids()).toEqual(clipIds(50, 300))
    expect(store.getState()).toMatchObject({ firstItemIndex: INITIAL_FIRST_ITEM_INDEX + 50, hasNewer: true })

    await list.loadNewer()
    expect(ids()).toEqual(clipIds(0, 250))
    expect(store.getState()).toMatchObject({ firstItemIndex: INITIAL_FIRST_ITEM_INDEX, hasNewer: false })
    expect(store.getState().hasMore).toBe(true)
  })

  test('finds every clip again after copies arrived while it was scrolled', async () => {
    const { core, push, list } = await startList()
    for (let page = 0; page < 7; page++) await list.loadMore()
    expect(ids()).toEqual(clipIds(150, 400))
    for (let place = 0; place < 3; place++) {
      const clip = { ...sampleClips(1)[0]!, id: `new-${place}`, createdAt: Date.now() + place }
      core.clips = [clip, ...core.clips]
      push('clipboard:new', clip)
    }
    expect(ids()).toEqual(clipIds(150, 400))
    for (let page = 0; page < 4; page++) await list.loadNewer()
    expect(ids()).toEqual(['new-2', 'new-1', 'new-0', ...clipIds(0, 247)])
  })

  test('a page that arrives after its first page was replaced leaves no gap', async () => {
    const { core, push, list, settled } = await startList()
    let answer = () => {}
    core.answers['clipboard:search'] = async (_filters, limit = 50, offset = 0) => {
      if (offset > 0) await new Promise<void>((resolve) => (answer = resolve))
      return core.clips.slice(offset, offset + limit)
    }
    const paging = list.loadMore()
    await until(() => expect(core.callsOf('clipboard:search')).toHaveLength(2))
    core.clips = core.clips.slice(20)
    push('clipboard:refresh')
    await until(() => expect(ids()).toEqual(clipIds(20, 70)))
    answer()
    await paging
    await settled()
    expect(ids()).toEqual(clipIds(20, 70))
  })
})

describe('searching', () => {
  test('asks once after a pause, and drops answers to what was typed before', async () => {
    const { core } = await startList()
    const answers: Record<string, () => void> = {}
    core.answers['clipboard:search'] = async ({ query }) => {
      if (query === 'slow') await new Promise<void>((resolve) => (answers.slow = resolve))
      return core.clips.filter((clip) => clip.id === (query === 'slow' ? 'clip-1' : 'clip-2'))
    }
    const { setSearchQuery } = store.getState()
    setSearchQuery('sl')
    setSearchQuery('slow')
    await until(() => expect(answers.slow).toBeDefined())
    setSearchQuery('quick')
    await until(() => expect(ids()).toEqual(['clip-2']))
    answers.slow?.()
    await new Promise((resolve) => setTimeout(resolve, 10))
    expect(ids()).toEqual(['clip-2'])
    const queries = core.callsOf('clipboard:search').map(([filters]) => (filters as { query: string }).query)
    expect(queries).toEqual(['', 'slow', 'quick'])
  })

  test('takes the refined first page only for the latest search', async () => {
    const { core, push } = await startList()
    store.getState().setSearchQuery('tea')
    await until(() => expect(core.callsOf('clipboard:search')).toHaveLength(2))
    await until(() => expect(store.getState().isLoading).toBe(false))
    const requestId = core.callsOf('clipboard:search')[1]![3] as number
    push('clipboard:searchRefined', { requestId: requestId - 1, items: sampleClips(3) })
    expect(ids()).toEqual([])
    push('clipboard:searchRefined', { requestId, items: sampleClips(3) })
    expect(ids()).toEqual(clipIds(0, 3))
  })

  test('selects the best match, not the card that was selected before', async () => {
    await startList()
    store.getState().setChosenId('clip-28')
    store.getState().setSearchQuery('coffee (2')
    await until(() => expect(ids().slice(0, 2)).toEqual(['clip-21', 'clip-28']))
    expect(selectedId()).toBe('clip-21')
  })

  test('a failed first page ends the wait and says why', async () => {
    const { core } = await startList()
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    core.answers['clipboard:search'] = () => Promise.reject(new Error('The library is being repaired.'))
    store.getState().setSearchQuery('tea')
    await until(() => expect(store.getState().loadError).toBe('The library is being repaired.'))
    expect(store.getState()).toMatchObject({ isLoading: false, items: [] })
  })
})

describe('live events', () => {
  const copied = { ...sampleClips(1)[0]!, id: 'copied', createdAt: Date.now() + 60_000 }

  test('a copy shows a placeholder and then takes its place', async () => {
    const { push } = await startList()
    push('clipboard:capturing', true)
    expect(store.getState().items[0]?.title).toBe('Copying…')
    expect(selectedId()).toBe('clip-0')
    push('clipboard:new', copied)
    push('clipboard:capturing', false)
    expect(ids().slice(0, 2)).toEqual(['copied', 'clip-0'])
    expect(selectedId()).toBe('copied')
  })

  test('what a copy pushes out of a full shelf can be scrolled to again, also when nothing came of it', async () => {
    const { core, push, list } = await startList({ clips: sampleClips(250) })
    for (let page = 0; page < 5; page++) await list.loadMore()
    expect(store.getState().hasMore).toBe(false)
    push('clipboard:capturing', true)
    push('clipboard:capturing', false)
    await list.loadMore()
    expect(ids()).toEqual(clipIds(0, 250))

    core.clips = [copied, ...core.clips]
    push('clipboard:new', copied)
    await list.loadMore()
    expect(ids()).toEqual(clipIds(0, 250))
  })

  test('the shelf takes the shape that the settings window gives it', async () => {
    const { push } = await startList()
    push('settings:changed', { ...DEFAULT_SETTINGS, shelfLayout: 'vertical' })
    expect(isSidebar(store.getState())).toBe(true)
  })

  test('a clip older than what is loaded waits for its page', async () => {
    const { core, push, list } = await startList()
    const old = { ...copied, id: 'old', createdAt: core.clips[99]!.createdAt + 1 }
    core.clips = core.clips.toSpliced(99, 0, old)
    push('clipboard:new', old)
    expect(ids()).toEqual(clipIds(0, 50))
    await list.loadMore()
    expect(ids()).toEqual([...clipIds(0, 99), 'old'])
  })
})

describe('deleting', () => {
  /** What the core would delete if the program ended now. */
  const planned = (core: PageCore) => core.callsOf('clipboard:planDelete').at(-1)

  test('takes away what was deleted elsewhere, and the next page skips none', async () => {
    const { core, push, list } = await startList()
    core.clips = core.clips.toSpliced(3, 1)
    push('clipboard:deleted', ['clip-3'])
    await list.loadMore()
    expect(ids()).toEqual([...clipIds(0, 3), ...clipIds(4, 100)])
  })

  test('takes clips away at once, sends them later, and the next page skips none', async () => {
    const { core, push, list } = await startList()
    deleteWithUndo(['clip-3', 'clip-4'])
    expect(ids()).not.toContain('clip-3')
    expect(core.callsOf('clipboard:deleteMany')).toEqual([])
    await until(() => expect(planned(core)).toEqual([['clip-3', 'clip-4']]))
    // A refresh from the core still holds them; the shelf does not.
    push('clipboard:refresh')
    await until(() => expect(core.callsOf('clipboard:search')).toHaveLength(2))
    await new Promise((resolve) => setTimeout(resolve, 5))
    expect(ids()).not.toContain('clip-3')

    flushPendingDelete()
    await until(() => expect(core.callsOf('clipboard:deleteMany')).toEqual([[['clip-3', 'clip-4']]]))
    await list.loadMore()
    expect(ids()).toEqual([...clipIds(0, 3), ...clipIds(5, 100)])
  })

  test('carries out each of two quick deletions', async () => {
    const { core } = await startList()
    deleteWithUndo(['clip-3'])
    deleteWithUndo(['clip-4'])
    await until(() => expect(core.callsOf('clipboard:deleteMany')).toEqual([[['clip-3']]]))
    flushPendingDelete()
    await until(() => expect(core.callsOf('clipboard:deleteMany')).toEqual([[['clip-3']], [['clip-4']]]))
  })

  test('undo puts clips back where they were, also in an order that is not by time, as of a search', async () => {
    const clips = sampleClips(600).toReversed()
    const { core, list, settled } = await startList({ clips })
    const order = clips.map(({ id }) => id)
    deleteWithUndo([order[10]!, order[11]!, order[49]!])
    store.getState().toast?.onAction?.()
    await settled()
    await list.loadMore()
    expect(ids()).toEqual(order.slice(0, 100))
    expect(core.callsOf('clipboard:deleteMany')).toEqual([])
    expect(planned(core)).toEqual([[]])
  })

  test('a clip that could not be deleted comes back, and the user hears why', async () => {
    const { core } = await startList()
    core.answers['clipboard:deleteMany'] = () => Promise.reject(new Error('Only its owner can delete it.'))
    deleteWithUndo(['clip-3'])
    flushPendingDelete()
    await until(() => expect(ids()).toEqual(clipIds(0, 50)))
    expect(store.getState().toast?.message).toBe('Only its owner can delete it.')
  })

  test('goes on at the neighbour, and explains itself only now and then', async () => {
    vi.stubGlobal('localStorage', new Map() as unknown as Storage)
    await startList()
    store.getState().setChosenId('clip-7')
    deleteWithUndo(['clip-7'])
    expect(selectedId()).toBe('clip-8')
    vi.unstubAllGlobals()
  })

  test('promises no way back for clips that people share', async () => {
    const clips = sampleClips(2).map((clip, place) => ({
      ...clip,
      metadata: { shared: true },
      collectionIds: [place === 0 ? 'shared-with-me' : 'sc-1'],
    }))
    await startList({ clips })
    const said = clips.map(({ id }) => {
      deleteWithUndo([id])
      return store.getState().toast?.message
    })
    expect(said).toEqual(['Deleted for good', 'Deleted for everyone who shares this collection'])
  })

  test('a clip copied again right after its deletion stays', async () => {
    const { core, push } = await startList()
    deleteWithUndo(['clip-5'])
    const again = { ...core.clips[5]!, metadata: { contentEventAt: Date.now() + 50 } }
    push('clipboard:new', again)
    expect(ids()[0]).toBe('clip-5')
    await until(() => expect(planned(core)).toEqual([[]]))
    flushPendingDelete()
    expect(core.callsOf('clipboard:deleteMany')).toEqual([])
  })
})
