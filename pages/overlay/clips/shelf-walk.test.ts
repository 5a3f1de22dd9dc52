import { expect, test, vi } from 'vitest'
import { createClipList } from './clipboard-data.ts'
import { duplicateClip } from './clip-commands.ts'
import { deleteWithUndo, isPendingDelete, undoDelete } from './pending-delete.ts'
import { currentView, isViewShown } from './shelf-view.ts'
import { endListAfterEach } from './started-list.ts'
import { useAppStore } from '../../store/app-store.ts'
import { afterClick, clipsToUse } from '../../store/selection.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { installBridgeHere, PageCore } from '../../../test/page-core.ts'
import { randomOf } from '../../../test/seeded-random.ts'

const SEEDS = Array.from({ length: 12 }, (_, place) => place + 1)
const STEPS = 60
/** From the page to the core, and back. */
const WAY_MS = 15
const WORDS = ['ash', 'birch', 'cedar', 'elm']

const store = useAppStore
const endAfterTest = endListAfterEach()

/** The shelf's list before a real library, whose answers and news take their time. */
async function startShelf(pause: (ms: number) => Promise<unknown>) {
  const folder = libraryFolder()
  const library = folder.open()
  const core = new PageCore({
    answers: {
      'clipboard:search': (filters, limit, offset) => library.search(filters, limit, offset),
      'clipboard:deleteMany': (ids) => {
        library.softDeleteItems(ids)
        return true
      },
      'clipboard:duplicate': (id) => library.duplicateItem(id),
    },
  })
  const answer = core.reply
  const way = () => new Promise((resolve) => setTimeout(resolve, WAY_MS))
  core.reply = async (channel, args) => {
    await way()
    const reply = await answer(channel, args)
    await way()
    return reply
  }
  const push = installBridgeHere(core)
  const tell: typeof push = (channel, payload) => void way().then(() => push(channel, payload))

  let count = 0
  const copy = (text = `${WORDS[count % WORDS.length]} ${count++}`) => {
    const { id } = library.upsertItem(textClip(text, { metadata: { contentEventAt: Date.now() } }))
    tell('clipboard:new', library.getListItem(id)!)
    return text
  }
  for (let clip = 0; clip < 400; clip++) {
    copy()
    await pause(1)
  }
  const list = createClipList()
  store.setState({ isOverlayVisible: true })
  const end = list.start()
  endAfterTest(() => {
    end()
    folder.remove()
  })
  await pause(1000)
  return { library, list, copy, tell }
}

test.each(SEEDS)('whatever is done in whatever order, the shelf shows what the library holds (%d)', async (seed) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms)
  const random = randomOf(seed)
  const { library, list, copy, tell } = await startShelf(pause)
  const titleOf = ({ id }: { id: string }) => library.getListItem(id)?.title ?? 'erased'
  const anyCard = () => random.one(store.getState().items)?.id
  const anyClip = () => random.one(library.search({ query: '' }, 500))!

  const elsewhere = {
    copy: () => copy(),
    'copy again': () => copy(anyClip().title),
    'delete elsewhere': () => {
      const { id, title } = anyClip()
      library.softDeleteItems([id])
      tell('clipboard:deleted', [id])
      return title
    },
    open: () => store.getState().setOverlayVisible(true),
    'have it load again': () => tell('clipboard:refresh'),
    wait: () => pause(random.next() * 6000),
  }
  const onShelf = {
    ...elsewhere,
    close: () => store.getState().setOverlayVisible(false),
    search: () => store.getState().setSearchQuery(random.one(['', ...WORDS])!),
    choose: () => store.getState().setChosenId(anyCard() ?? null),
    mark: () => {
      const id = anyCard()
      if (id) store.setState(afterClick(store.getState(), id, { multi: true, range: random.next() < 0.2 }))
      return id && titleOf({ id })
    },
    delete: () => {
      const ids = clipsToUse(store.getState())
      deleteWithUndo(ids)
      return ids.map((id) => titleOf({ id }))
    },
    undo: undoDelete,
    duplicate: () => void (store.getState().searchQuery === '' && duplicateClip(anyCard()!)),
    'scroll on': () => void list.loadMore(),
    'scroll far': async () => {
      for (let page = 0; page < 6; page++) {
        void list.loadMore()
        await pause(100)
      }
    },
    'scroll back': () => void list.loadNewer(),
  }

  const done: string[] = []
  for (let step = 0; step < STEPS; step++) {
    await pause(random.next() < 0.5 ? 2 : random.next() * 100)
    const state = store.getState()
    const steps = state.isOverlayVisible && isViewShown(state) ? onShelf : elsewhere
    const [name, act] = random.one(Object.entries(steps))!
    const what = await act()
    done.push(`${name} ${JSON.stringify(what) ?? ''}`)
    if (random.next() < 0.75) continue

    await pause(1000)
    while (store.getState().hasNewer) {
      void list.loadNewer()
      await pause(100)
    }
    const { items, hasMore } = store.getState()
    const expected = library
      .search(currentView().filters)
      .filter(({ id }) => !isPendingDelete(id))
      .slice(0, hasMore ? items.length : undefined)
    expect(items.map(titleOf), done.slice(-25).join('\n')).toEqual(expected.map(titleOf))
  }
})
