/** Hands text on after a pause in typing, or at once when asked to. */
export function createDebouncedCommit(commit: (text: string) => void, delay: number) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let latest: string | null = null

  function flush() {
    clearTimeout(timer)
    const text = latest
    latest = null
    if (text !== null) commit(text)
  }

  return {
    schedule(text: string) {
      clearTimeout(timer)
      latest = text
      timer = setTimeout(flush, delay)
    },
    flush,
    cancel() {
      clearTimeout(timer)
      latest = null
    },
    pending: () => latest !== null,
  }
}
