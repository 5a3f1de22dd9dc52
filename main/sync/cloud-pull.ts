import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises'
import { readClipDocument } from '../../packages/shared/cloud-clip-document.ts'
import { getPullCursor, setPullCursor } from '../core/sync-progress.ts'
import { isPermissionDeniedError } from '../crypto/blocked-writes.ts'
import { applyCloudClip } from './apply-cloud-clip.ts'
import { cloudTime, type CloudDocument, type CloudQuery, type QuerySnapshot, type Unsubscribe } from './cloud/cloud.ts'
import { publishFailure } from './published-state.ts'
import { storeCloudClip } from './received-clip.ts'
import { type HistoryClearWatch, watchHistoryClear } from './remote-history-clear.ts'
import type { CloudPull, Listening, SyncContext } from './sync-context.ts'
import { isTransientNetworkError } from './sync-errors.ts'

/** Documents can become visible a little out of order: listening begins this long before what was seen last. */
const OVERLAP_MS = 60_000
/** So many clips of a backlog come in before the pages are told for the first time. */
const FIRST_BATCH = 60
const PAGE = 300
/** A copy or a keystroke never waits much longer than this for clips that come in. */
const SLICE_MS = 6
const RECOVERY_PAUSE_MS = 60_000
const RETRY_MS = 10_000

/**
 * Clips of the cloud on their way into the library, in the order of their coming and a few milliseconds at a time. The
 * account's cursor follows only when all that came before it has been applied.
 */
class Inbox {
  #waiting: CloudDocument[] = []
  #draining: Promise<void> | null = null
  #newest = 0
  /** False while the history is fetched for the first time: a start in between has to begin anew. */
  mayMoveCursor: boolean

  constructor(
    readonly context: SyncContext,
    readonly listening: Listening,
    readonly historyClear: HistoryClearWatch,
    isPullComplete: boolean,
  ) {
    this.mayMoveCursor = isPullComplete
  }

  /** Resolves when these and all before them are in the library, or when listening ended. */
  take(documents: readonly CloudDocument[]): Promise<void> {
    this.#waiting.push(...documents)
    this.#draining ??= this.#drain()
    return this.#draining
  }

  async #drain(): Promise<void> {
    await nextTurn()
    try {
      await this.#applyWaiting()
    } finally {
      this.#draining = null
    }
  }

  async #applyWaiting(): Promise<void> {
    const { context, listening } = this
    for (let isFirst = true; this.#waiting.length > 0; isFirst = false) {
      const isListed = await this.#apply(this.#waiting.splice(0, isFirst ? FIRST_BATCH : PAGE))
      if (!listening.isCurrent()) return
      if (isListed) context.callbacks().remoteRefresh()
    }
    if (!this.mayMoveCursor) return
    this.moveCursor()
    context.published.emitState({ lastSyncedAt: Date.now(), status: 'synced', error: null })
  }

  /** Returns whether lists of the pages are out of date. */
  async #apply(batch: readonly CloudDocument[]): Promise<boolean> {
    let isListed = false
    await this.historyClear.settled()
    await this.context.library.waitForLog()
    for (let begin = performance.now(), at = 0; at < batch.length && this.listening.isCurrent(); at++) {
      const document = batch[at]!
      if ((await applyCloudClip(this.context, document)) === 'listed') isListed = true
      this.#newest = Math.max(this.#newest, readClipDocument(document).syncedAt)
      if (performance.now() - begin < SLICE_MS) continue
      await nextTurn()
      begin = performance.now()
    }
    return isListed
  }

  moveCursor(atLeast = 0): void {
    const seen = Math.max(this.#newest, atLeast)
    if (seen > 0) setPullCursor(this.listening.userId, seen)
  }
}

/** The server's time of the account's last change; 0 when it has no clips. This computer's clock may be wrong by hours. */
async function newestSyncedAt({ userId, cloud }: Listening): Promise<number> {
  const [newest] = await cloud.documents.query({
    collection: `users/${userId}/clipboard`,
    orderBy: ['syncedAt', 'desc'],
    limit: 1,
  })
  return newest ? readClipDocument(newest).syncedAt : 0
}

/** One page of the account's history, newest first. */
const historyPage = ({ userId, cloud }: Listening, last?: CloudDocument): Promise<CloudDocument[]> =>
  cloud.documents.query({
    collection: `users/${userId}/clipboard`,
    orderBy: ['updatedAt', 'desc'],
    limit: PAGE,
    ...(last && { startAfter: last }),
  })

export function createCloudPull(context: SyncContext): CloudPull {
  const { published } = context
  const publishSynced = () => published.emitState({ lastSyncedAt: Date.now(), status: 'synced', error: null })
  let lastRecoveryAt = 0

  function listenFrom(anchor: number, listening: Listening, inbox: Inbox): Unsubscribe {
    const query: CloudQuery = {
      collection: `users/${listening.userId}/clipboard`,
      where: [['syncedAt', '>', cloudTime(Math.max(0, anchor - OVERLAP_MS))]],
      orderBy: ['syncedAt', 'asc'],
    }
    let isFirst = inbox.mayMoveCursor
    const next = ({ changes, fromCache }: QuerySnapshot) => {
      if (!listening.isCurrent()) return
      // What vanishes from the cloud deletes nothing here: deletions are told by the documents themselves.
      const documents = changes.flatMap(({ kind, document }) => (kind === 'removed' ? [] : [document]))
      // Without a connection the first answer is empty, and says nothing.
      if (documents.length === 0 && fromCache) return
      if (isFirst) published.emitState({ status: 'syncing' })
      isFirst = false
      inbox.take(documents).catch(fail)
    }
    const fail = (error: Error) => {
      if (!listening.isCurrent()) return
      publishFailure(published, error, 'Sync failed')
      if (!isPermissionDeniedError(error) || Date.now() - lastRecoveryAt <= RECOVERY_PAUSE_MS) return
      lastRecoveryAt = Date.now()
      console.warn('[sync] clipboard listener denied — attempting token refresh + restart')
      void context.session.refreshRestoredSession()
    }
    return listening.cloud.documents.watchQuery(query, next, fail)
  }

  /** Goes on where the connection was lost; rejects with any other failure. */
  async function patiently<Answer>(listening: Listening, step: () => Promise<Answer>): Promise<Answer | undefined> {
    while (listening.isCurrent()) {
      try {
        return await step()
      } catch (error) {
        if (!isTransientNetworkError(error)) throw error
        if (listening.isCurrent()) published.emitState({ status: 'offline', error: null })
        await pause(RETRY_MS, undefined, { ref: false })
      }
    }
    return undefined
  }

  /** The account's whole history: the first time on this device, or again because the user asked for it. */
  async function pullEverything(listening: Listening, inbox: Inbox, listen: (anchor: number) => void): Promise<void> {
    published.emitState({ status: 'syncing' })
    const anchor = await patiently(listening, () => newestSyncedAt(listening))
    if (anchor === undefined || !listening.isCurrent()) return
    listen(anchor)
    for (let last: CloudDocument | undefined; ;) {
      const page = await patiently(listening, () => historyPage(listening, last))
      if (!page || !listening.isCurrent()) return
      await inbox.take(page)
      if (!listening.isCurrent()) return
      if (!last) publishSynced() // The newest clips are there.
      last = page.at(-1)
      if (page.length < PAGE) break
    }
    inbox.mayMoveCursor = true
    inbox.moveCursor(anchor)
    context.callbacks().remoteRefresh()
    publishSynced()
    console.log(`[sync] initial full pull complete for ${listening.userId}`)
  }

  return {
    storeCloudClip: (document, options) => storeCloudClip(context, document, options),

    startListening(listening) {
      const cursor = getPullCursor(listening.userId)
      const historyClear = watchHistoryClear(context, listening)
      const inbox = new Inbox(context, listening, historyClear, cursor !== null)
      const ends = [context.encryption.watchKeywrap(listening.userId), historyClear.end]
      const listen = (anchor: number) => void ends.push(listenFrom(anchor, listening, inbox))
      const failed = (error: Error) => {
        console.warn('[sync] initial full pull failed (will retry on next attach):', error.message)
        if (listening.isCurrent()) publishFailure(published, error, 'Initial sync failed')
      }
      if (cursor === null) pullEverything(listening, inbox, listen).catch(failed)
      else listen(cursor)
      return () => ends.forEach((end) => end())
    },
  }
}
