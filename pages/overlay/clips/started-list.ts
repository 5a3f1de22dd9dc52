import { afterEach, vi } from 'vitest'
import { flushPendingDelete } from './pending-delete.ts'
import { clearResultCache } from './result-cache.ts'
import { useAppStore } from '../../store/app-store.ts'

/** For tests: ends the shelf's list after each test of a file, and forgets what it left. Returns how to name the end of a new one. */
export function endListAfterEach(): (end: () => void) => void {
  const fresh = useAppStore.getInitialState()
  let stop = () => {}
  afterEach(() => {
    flushPendingDelete()
    stop()
    vi.useRealTimers()
    useAppStore.setState(fresh, true)
    clearResultCache()
  })
  return (end) => void (stop = end)
}
