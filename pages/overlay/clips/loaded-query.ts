import { useAppStore } from '../../store/app-store.ts'

let loaded = ''

/** Notes that the shelf now shows the first results of this search text. */
export const markQueryLoaded = (query: string) => {
  loaded = query
}

export const isQueryLoaded = (query: string) => loaded === query

async function waitUntil(holds: () => boolean, timeoutMs: number, pollMs: number): Promise<boolean> {
  const end = Date.now() + timeoutMs
  while (!holds()) {
    if (Date.now() >= end) return false
    await new Promise((resolve) => setTimeout(resolve, pollMs))
  }
  return true
}

/** Waits until the shelf shows the first results of a search text; false when that takes too long. */
export const waitForLoadedQuery = (query: string, timeoutMs = 1500, pollMs = 25) =>
  waitUntil(() => isQueryLoaded(query), timeoutMs, pollMs)

/** Waits until the shelf shows the clips of the present tab and filters. */
export const waitForShelf = (timeoutMs = 1500, pollMs = 25) =>
  waitUntil(() => !useAppStore.getState().isLoading, timeoutMs, pollMs)
