import type { ClipboardListItem } from '../../../packages/shared/clip.ts'

const RESULT_CACHE_MAX = 64

const pages = new Map<string, ClipboardListItem[]>()

/** Pages seen before, so that a tab or an earlier search shows at once while it is asked for again. */
export const resultCache: ReadonlyMap<string, ClipboardListItem[]> = pages

export function cacheSet(key: string, page: ClipboardListItem[]) {
  const oldest = pages.keys().next()
  if (pages.size >= RESULT_CACHE_MAX && !oldest.done) pages.delete(oldest.value)
  pages.set(key, page)
}

export const clearResultCache = () => pages.clear()
