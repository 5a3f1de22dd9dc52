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
