let loaded = ''

/** Notes that the shelf now shows the first results of this search text. */
export const markQueryLoaded = (query: string) => {
  loaded = query
}

export const isQueryLoaded = (query: string) => loaded === query

/** Waits until the shelf shows the first results of a search text; false when that takes too long. */
export async function waitForLoadedQuery(query: string, timeoutMs = 1500, pollMs = 25): Promise<boolean> {
  const end = Date.now() + timeoutMs
  while (!isQueryLoaded(query)) {
    if (Date.now() >= end) return false
    await new Promise((resolve) => setTimeout(resolve, pollMs))
  }
  return true
}
