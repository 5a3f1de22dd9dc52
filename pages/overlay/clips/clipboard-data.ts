import { useEffect, useState } from 'react'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { SYSTEM_COLLECTIONS } from '../../../packages/shared/search-filters.ts'
import type { SearchRefinement } from '../../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { INITIAL_FIRST_ITEM_INDEX, MAX_WINDOW_ITEMS, useAppStore } from '../../store/app-store.ts'
import { useClipProgressStore, useFileProgressStore } from '../../store/progress-stores.ts'
import { CAPTURE_GHOST_ID, makeCaptureGhost } from '../../store/capture-placeholder.ts'
import { appendWindowPage, prependWindowPage } from './clip-window.ts'
import { isPendingDelete, keepIfCopiedAnew, listenToDeletes } from './pending-delete.ts'
import { afterLoss } from '../../store/selection.ts'
import { cacheSet, clearResultCache, resultCache } from './result-cache.ts'
import { currentView, isUnfiltered, isViewShown, type ShelfView } from './shelf-view.ts'

export const PAGE_SIZE = 50
/** A clip used while older ones are looked at goes before these uncounted: the way back begins so much further on. */
const OVERLAP = 10
const SEARCH_PAUSE_MS = 150
/** The closed shelf slides away in view for this long. */
const SLIDE_MS = 400

/** Grows across reloads of the page too, so that the core never takes an old request for the latest. */
let searchRequestCounter = Date.now()

const cacheKey = (view: ShelfView, offset: number) => `${view.signature}\0${offset}`

const shown = (page: readonly ClipboardListItem[]) => page.filter((item) => !isPendingDelete(item.id))

/**
 * Fills the shelf: a sliding window of at most 250 clips over the result list of the present view,
 * moved by pages as the shelf scrolls and kept up to date by the core's events.
 */
export function createClipList() {
  const store = useAppStore
  /** Result offset of the window's first clip, and of the clip after its last one. */
  let windowStart = 0
  let nextOffset = 0
  let seenSignature: string | null = null
  let latest: { id: number; signature: string } | null = null
  /** Counts new lists, and clips that came or went, so that a page under way can tell that the ground moved. */
  let loads = 0
  let shifts = 0
  let pagingRuns = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let leaving: ReturnType<typeof setTimeout> | undefined

  function moveTo(start: number, next: number, firstItemIndex: number) {
    windowStart = start
    nextOffset = next
    store.setState({ firstItemIndex, hasNewer: start > 0 })
  }

  function applyFirstPage(view: ShelfView, page: ClipboardListItem[]) {
    // A search is for its best match, not for the card that was chosen before.
    if (view.filters.query.trim() !== '') store.getState().setChosenId(null)
    loads++
    moveTo(0, page.length, INITIAL_FIRST_ITEM_INDEX)
    store.getState().setItems(shown(page), page.length >= PAGE_SIZE)
    store.setState({ shownView: view.signature, loadError: null })
  }

  /** Puts what the core has now in the place of the loaded clips, wherever the user has scrolled to. */
  function applyAnew(page: ClipboardListItem[], from: number) {
    nextOffset = from + page.length
    const items = shown(page)
    const stays = new Set(items.map((item) => item.id))
    const gone = new Set(store.getState().items.flatMap(({ id }) => (stays.has(id) ? [] : [id])))
    store.getState().setItems(items, page.length >= PAGE_SIZE)
    store.setState((state) => ({ loadError: null, ...afterLoss(state, (id) => !gone.has(id)) }))
  }

  function refreshFromTop(): Promise<void> {
    store.setState({ shownView: '' })
    return refresh()
  }

  async function refresh(): Promise<void> {
    const view = currentView()
    store.setState({ isLoading: true })
    loads++
    // Whoever has scrolled on stays where they are.
    const isShown = isViewShown(store.getState())
    const from = isShown ? windowStart : 0
    const limit = isShown ? Math.max(PAGE_SIZE, store.getState().items.length) : PAGE_SIZE
    const cached = isShown ? undefined : resultCache.get(cacheKey(view, 0))
    if (cached) applyFirstPage(view, cached)

    const request = { id: ++searchRequestCounter, signature: view.signature }
    latest = request
    const isStale = () => latest !== request || currentView().signature !== request.signature
    try {
      const page = await core().clipboard.search(view.filters, limit, from, request.id)
      if (isStale()) return
      if (from > 0 && page.length === 0) return await refreshFromTop()
      if (from === 0) cacheSet(cacheKey(view, 0), page)
      if (isViewShown(store.getState())) applyAnew(page, from)
      else applyFirstPage(view, page)
      store.setState({ isLoading: false })
    } catch (error) {
      if (isStale()) return
      console.warn('[shelf] the first page could not be loaded', error)
      // Clips of another view must not stand under this one's search text; those of the same view may stay.
      if (!isViewShown(store.getState())) store.getState().setItems([], false)
      const loadError = store.getState().items.length === 0 ? errorText(error, 'The library did not answer.') : null
      store.setState({ isLoading: false, loadError })
    }
  }

  function onViewChange() {
    const view = currentView()
    if (view.signature === seenSignature) return
    seenSignature = view.signature
    store.setState({ selectedIds: new Set() })
    moveTo(0, 0, INITIAL_FIRST_ITEM_INDEX)
    clearTimeout(timer)
    timer = setTimeout(() => void refresh(), view.filters.query === '' ? 0 : SEARCH_PAUSE_MS)
  }

  /** Fetches one further page; nothing when the view or its first page has changed meanwhile, or it failed. */
  async function fetchPage(
    offset: () => number,
    limit = PAGE_SIZE,
  ): Promise<{ page: ClipboardListItem[]; from: number } | null> {
    const view = currentView()
    const before = { loads, shifts }
    const run = ++pagingRuns
    const from = offset()
    store.getState().setLoadingMore(true)
    try {
      const key = cacheKey(view, from)
      const page = resultCache.get(key) ?? (await core().clipboard.search(view.filters, limit, from))
      if (currentView().signature === view.signature && loads === before.loads) {
        // Clips came or went meanwhile, before or after the core looked: the page may begin one too late.
        if (shifts > before.shifts) return await fetchPage(offset, limit)
        cacheSet(key, page)
        return { page, from }
      }
    } catch (error) {
      console.warn('[shelf] a further page could not be loaded', error)
    }
    if (run === pagingRuns) store.getState().setLoadingMore(false)
    return null
  }

  async function loadMore() {
    const { hasMore, loadingMore, isLoading } = store.getState()
    if (!hasMore || loadingMore || isLoading) return
    const fetched = await fetchPage(() => nextOffset)
    if (!fetched) return
    const { page, from } = fetched
    const { window, dropped } = appendWindowPage(store.getState().items, shown(page), MAX_WINDOW_ITEMS)
    moveTo(windowStart + dropped.length, from + page.length, store.getState().firstItemIndex + dropped.length)
    store.getState().setItems(window, page.length >= PAGE_SIZE)
  }

  async function loadNewer() {
    const { loadingMore, isLoading } = store.getState()
    if (windowStart === 0 || loadingMore || isLoading) return
    const fetched = await fetchPage(() => Math.max(0, windowStart - PAGE_SIZE), PAGE_SIZE + OVERLAP)
    if (!fetched) return
    const page = shown(fetched.page)
    const { window, added, trimmed } = prependWindowPage(store.getState().items, page, MAX_WINDOW_ITEMS)
    moveTo(fetched.from, fetched.from + window.length, store.getState().firstItemIndex - added.length)
    store.getState().setItems(window, store.getState().hasMore || trimmed > 0)
    // What was used meanwhile still stands at its old place.
    if (windowStart === 0) void refresh()
  }

  /** Puts a clip where its time belongs; false when that is outside of what is loaded: its page will bring it. */
  function insert(clip: ClipboardListItem): boolean {
    const { items, hasMore, prependItem } = store.getState()
    const time = clipShelfRecency(clip)
    const others = items.filter((item) => item.id !== clip.id)
    const newer = others.filter((item) => clipShelfRecency(item) > time).length
    const isBehind = hasMore && others.length > 0 && newer === others.length
    const isBefore = windowStart > 0 && newer === 0
    if (isBehind || isBefore) return false
    prependItem(clip)
    return true
  }

  /** Once closed, the shelf is at its newest clips again: without the search, but in the same tab. */
  function endVisit() {
    store.getState().setChosenId(null)
    store.setState({ searchQuery: '', revealSensitive: false })
    if (windowStart === 0) return
    void refreshFromTop()
  }

  function onVisibility(isVisible: boolean) {
    clearTimeout(leaving)
    if (isVisible) endVisit()
    else leaving = setTimeout(endVisit, SLIDE_MS)
  }

  function onNew(clip: ClipboardListItem) {
    clearResultCache()
    if (!keepIfCopiedAnew(clip)) return
    store.setState({ lastNewId: clip.id })
    store.getState().removeItem(CAPTURE_GHOST_ID)
    if (!store.getState().isOverlayVisible) {
      // The next opening is for what was just copied, not for what was looked for before.
      const selectedCollectionId = SYSTEM_COLLECTIONS.ALL
      store.setState({ selectedCollectionId, deviceFilter: null, kindFilter: null, selectedIds: new Set() })
      endVisit()
    }
    const state = store.getState()
    if (windowStart > 0 && isViewShown(state)) {
      // The loaded clips have moved on by one place; without counting it the way back would leave one out.
      windowStart++
      shifts++
    } else if (!isUnfiltered(state) || !isViewShown(state)) {
      void refresh()
    } else {
      const isKnown = state.items.some((item) => item.id === clip.id)
      if (insert(clip) && !isKnown) nextOffset = Math.min(nextOffset + 1, MAX_WINDOW_ITEMS)
    }
  }

  function onCapturing(isCapturing: boolean) {
    const { removeItem, prependItem } = store.getState()
    if (isCapturing) {
      if (windowStart === 0 && isUnfiltered(store.getState())) prependItem(makeCaptureGhost())
      return
    }
    removeItem(CAPTURE_GHOST_ID)
    // Nothing came of the copy, but its placeholder may have pushed the last clip out.
    if (windowStart === 0) nextOffset = Math.min(nextOffset, store.getState().items.length)
  }

  /** The result list is shorter by these clips: the next page starts so many places earlier. */
  function onGone(ids: Iterable<string>, wereLoaded: (id: string) => boolean) {
    clearResultCache()
    for (const id of ids) {
      // A clip unknown here lies behind the loaded ones while these begin at the top; else it may lie before them.
      if (!wereLoaded(id) && windowStart === 0) continue
      shifts++
      nextOffset = Math.max(0, nextOffset - 1)
    }
  }

  function onDeleted(ids: string[]) {
    const { items, removeItem } = store.getState()
    const loaded = new Set(items.map((item) => item.id))
    onGone(ids, (id) => loaded.has(id))
    for (const id of ids) removeItem(id)
  }

  function onSearchRefined({ requestId, items }: SearchRefinement) {
    const view = currentView()
    const isWanted = requestId === latest?.id && view.signature === latest.signature
    if (!isWanted || windowStart > 0 || view.filters.query.trim() === '') return
    cacheSet(cacheKey(view, 0), items)
    applyAnew(items, 0)
  }

  async function loadCollections() {
    store.getState().setCollections(await core().collections.list())
  }

  /** Loads the first page and follows the core until the returned function is called. */
  function start() {
    const { clipboard, collections, overlay, settings, shortcuts, sync } = core()
    const { updateItem, setSettings } = store.getState()
    // Once another clip was pasted, the last copy is a clip like the others, also when it is pasted later.
    const setCurrent = (id: string | null) =>
      store.setState(({ lastNewId }) => ({ currentClipboardId: id, lastNewId: id === lastNewId ? id : null }))

    void Promise.all([collections.list(), settings.get()]).then(([list, record]) => {
      store.getState().setCollections(list)
      setSettings(record)
    })
    void clipboard.getCurrent().then(setCurrent)
    const askForKeys = () =>
      void shortcuts.areLent().then(
        (areKeysLent) => store.setState({ areKeysLent }),
        () => {},
      )
    askForKeys()
    const subscriptions = [
      // Shortly after log-in a desktop may have none to lend yet.
      overlay.onVisibility((isVisible) => isVisible && !store.getState().areKeysLent && askForKeys()),
      settings.onChanged(setSettings),
      clipboard.onCurrent(setCurrent),
      clipboard.onNew(onNew),
      clipboard.onCapturing(onCapturing),
      clipboard.onProgress(useClipProgressStore.getState().apply),
      sync.onFileProgress(useFileProgressStore.getState().apply),
      clipboard.onDeleted(onDeleted),
      clipboard.onRefresh(() => {
        clearResultCache()
        void refresh()
      }),
      clipboard.onUpdated((clip) => {
        clearResultCache()
        updateItem(clip)
      }),
      clipboard.onSearchRefined(onSearchRefined),
      collections.onUpdated(() => {
        void loadCollections()
        void refresh()
      }),
      store.subscribe(onViewChange),
      store.subscribe(
        ({ isOverlayVisible }, before) =>
          isOverlayVisible !== before.isOverlayVisible && onVisibility(isOverlayVisible),
      ),
      listenToDeletes({ onCommitted: (ids) => onGone(ids, () => true), onUndone: refresh }),
    ]
    onViewChange()
    return () => {
      clearTimeout(timer)
      clearTimeout(leaving)
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }

  return { start, refresh, loadMore, loadNewer }
}

export function useClipboardData() {
  const [list] = useState(createClipList)
  const firstItemIndex = useAppStore((state) => state.firstItemIndex)
  const hasNewer = useAppStore((state) => state.hasNewer)
  useEffect(() => list.start(), [list])
  return { refresh: list.refresh, loadMore: list.loadMore, loadNewer: list.loadNewer, firstItemIndex, hasNewer }
}
