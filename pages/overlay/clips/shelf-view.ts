import { SYSTEM_COLLECTIONS, type SearchFilters } from '../../../packages/shared/search-filters.ts'
import { useAppStore, type AppStoreState } from '../../store/app-store.ts'

/** What the shelf is asked to show. */
export interface ShelfView {
  /** Equal for equal views. */
  signature: string
  filters: SearchFilters
}

export function viewOf(state: AppStoreState): ShelfView {
  const { searchQuery: query, selectedCollectionId: collectionId, deviceFilter, kindFilter } = state
  return {
    signature: [query, collectionId, deviceFilter?.id ?? '', kindFilter ?? ''].join('\0'),
    filters: {
      query,
      collectionId,
      deviceId: deviceFilter?.deviceId,
      devicePlatforms: deviceFilter?.platforms,
      kind: kindFilter ?? undefined,
    },
  }
}

export const currentView = () => viewOf(useAppStore.getState())

export const isUnfiltered = (state: AppStoreState) =>
  state.searchQuery === '' &&
  state.selectedCollectionId === SYSTEM_COLLECTIONS.ALL &&
  !state.deviceFilter &&
  !state.kindFilter

/** Whether the loaded clips are those of the present tab, filters and search text. */
export const isViewShown = (state: AppStoreState) => state.shownView === viewOf(state).signature

/** Waits until the shelf shows what the core has for the present view; false when that takes too long. */
export function waitForShelf(timeoutMs = 1500): Promise<boolean> {
  return new Promise((resolve) => {
    const look = (state: AppStoreState) => isViewShown(state) && !state.isLoading && finish(true)
    const unsubscribe = useAppStore.subscribe(look)
    const timer = setTimeout(() => finish(false), timeoutMs)
    function finish(isShown: boolean) {
      clearTimeout(timer)
      unsubscribe()
      resolve(isShown)
    }
    look(useAppStore.getState())
  })
}
