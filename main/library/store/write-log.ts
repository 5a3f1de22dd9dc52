import { open } from 'node:fs/promises'
import { workOnDatabase } from './database-thread.ts'
import { memoryOf, type Store } from './store.ts'

/** So many pages make moving them worth a thread: some 4 MB. */
const MANY_PAGES = 1000
/** Some 32 MB: a long pass that waited for the log more often would spend its time on starting threads. */
const MOST_PAGES = 8000
const MAINTAIN_AFTER_MS = 5000

/**
 * The engine writes into a log first. Moving that into the library's file waits for the disk, which can take tenths of
 * a second: the engine would do it in the middle of storing a copy, here a thread does it.
 */
function moveLog(store: Store): Promise<void> {
  const log = logOf(store)
  log.moving ??= workOnDatabase('moveLog', store.db.name)
    .catch((error: Error) => console.warn(`[library] the log was not moved: ${error.message}`))
    .finally(() => (log.moving = null))
  return log.moving
}

const logOf = memoryOf(() => ({
  /** Something was written that is not safely on the disk yet. */
  timer: null as NodeJS.Timeout | null,
  /** A thread is moving what was written into the file. */
  moving: null as Promise<void> | null,
}))

/** How many pages the log has, and how many of them are in the library's file already. */
function lookAtLog(store: Store): { log: number; checkpointed: number } {
  // The engine refuses to tell then. Some passes begin within a slice of another.
  if (store.db.inTransaction) return { log: 0, checkpointed: 0 }
  return (store.db.pragma('wal_checkpoint(NOOP)') as [{ log: number; checkpointed: number }])[0]
}

/**
 * To be awaited by every pass that writes much. The log starts over only once all of it was moved while nothing was
 * written: else it would grow without end.
 */
export async function waitForLog(store: Store): Promise<void> {
  if (!store.db.open) return
  const { log, checkpointed } = lookAtLog(store)
  if (log >= MOST_PAGES && checkpointed < log) await moveLog(store)
}

/** What was deleted or became secret is gone from the disk once neither the file nor the log holds it any more. */
export async function emptyLog(store: Store): Promise<void> {
  await logOf(store).moving
  if (!store.db.open) return
  await workOnDatabase('emptyLog', store.db.name).catch((error: Error) =>
    console.warn(`[library] the log was not emptied: ${error.message}`),
  )
}

/** Brings what was written onto the disk, so that a power cut takes no more than the last seconds. */
async function saveLog(store: Store): Promise<void> {
  const log = await open(`${store.db.name}-wal`, 'r+')
  await log.sync().finally(() => log.close())
}

/** Brings the log onto the disk, or into the library's file when it has grown long, some seconds after a write. */
export function maintainLog(store: Store): void {
  const memory = logOf(store)
  const maintain = () => {
    memory.timer = null
    if (!store.db.open) return
    const { log, checkpointed } = lookAtLog(store)
    const saved = log - checkpointed >= MANY_PAGES ? moveLog(store) : saveLog(store)
    saved.catch((error: Error) => console.warn(`[library] the log was not saved: ${error.message}`))
  }
  store.writes.on('statement', () => (memory.timer ??= setTimeout(maintain, MAINTAIN_AFTER_MS).unref()))
}
