import { toListItem } from '../../packages/shared/list-item.ts'
import { isSharedCollectionId } from '../../packages/shared/cloud-clips.ts'
import type { ClipboardListItem } from '../../packages/shared/clip.ts'
import type { SearchFilters } from '../../packages/shared/search-filters.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import { track } from '../core/analytics.ts'
import { getSettings } from '../core/settings-store.ts'
import { parseSearchQuery } from '../library/search/query-language.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'

/** A page that types on within this time gets no refinement of what it typed before. */
const SEARCH_REFINE_DELAY_MS = 250
/** Of each of the two rankings that are joined. */
const REFINED_FROM = 200
const PAGE_SIZE = 50
/** So long after the last key, a search counts as made. */
const REPORT_DELAY_MS = 600

/** Knows which search of all pages is the newest. */
export class SearchRequestTracker {
  latest = 0

  register(id: number | undefined): void {
    if (id !== undefined) this.latest = id
  }

  isLatest = (id: number): boolean => id === this.latest
}

type SearchServices = Pick<CoreServices, 'library' | 'embeddingService' | 'sharing' | 'events'>

interface Refinement {
  asking: DesktopWindow
  filters: SearchFilters
  limit: number
  requestId: number
}

/** Answers from the library at once, and sends the page a better first page when clips were also found by meaning. */
export function createSearchHandler(services: SearchServices): RequestHandlers['clipboard:search'] {
  const { library, embeddingService, sharing, events } = services
  const tracker = new SearchRequestTracker()
  let reportTimer: NodeJS.Timeout | undefined

  async function refine({ asking, filters, limit, requestId }: Refinement): Promise<void> {
    const isWanted = () => tracker.isLatest(requestId) && !asking.isDestroyed
    await new Promise((resolve) => setTimeout(resolve, SEARCH_REFINE_DELAY_MS))
    if (!isWanted()) return
    const { original, words, timeRange } = parseSearchQuery(filters.query)
    // All clips of a time are found already, newest first.
    if (timeRange && !words) return
    const byMeaning = embeddingService.semanticMatches(timeRange ? words : original, filters, REFINED_FROM)
    const byWords = library.smartSearch(filters, REFINED_FROM, 0)
    const matches = await byMeaning
    if (!isWanted()) return

    const items = library.joinRankings(filters, byWords, matches).slice(0, limit).map(toListItem)
    events.toWindow(asking, 'clipboard:searchRefined', { requestId, items })
  }

  /** Of a burst of searches only the last one counts. */
  function report(): void {
    clearTimeout(reportTimer)
    reportTimer = setTimeout(() => void track({ type: 'search_performed' }), REPORT_DELAY_MS)
  }

  function searchShared(filters: SearchFilters, limit = PAGE_SIZE, offset = 0): ClipboardListItem[] {
    if (!sharing.isEnabled()) return []
    sharing.startIfNeeded()
    return sharing
      .search(filters)
      .slice(offset, offset + limit)
      .map(toListItem)
  }

  return (asking, filters, limit, offset, requestId) => {
    tracker.register(requestId)
    if (filters.collectionId && isSharedCollectionId(filters.collectionId)) return searchShared(filters, limit, offset)

    const isBlank = !filters.query.trim()
    const isSmart = getSettings().smartSearchEnabled && !isBlank
    const matches = isSmart ? library.smartSearch(filters, limit, offset) : library.search(filters, limit, offset)
    const found = matches.map(toListItem)
    if (isBlank) return found
    if (isSmart && requestId !== undefined && !offset && embeddingService.isReady())
      refine({ asking, filters, limit: limit ?? PAGE_SIZE, requestId }).catch((error: Error) =>
        console.warn('[search] the first answer stands, it could not be refined:', error.message),
      )
    report()
    return found
  }
}
