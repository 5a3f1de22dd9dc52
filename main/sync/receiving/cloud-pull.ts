import { setTimeout as pause } from 'node:timers/promises'
import { readClipDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { getPullCursor } from '../../core/sync-progress.ts'
import { isPermissionDeniedError } from '../../crypto/blocked-writes.ts'
import {
  cloudTime,
  PAGE,
  type CloudDocument,
  type CloudQuery,
  type QuerySnapshot,
  type Unsubscribe,
} from '../../cloud/cloud.ts'
import { publishFailure } from '../account/published-state.ts'
import { PullInbox } from './pull-inbox.ts'
import { watchHistoryWipe } from './history-wipe-watch.ts'
import type { CloudPull, Listening, SyncContext } from '../sync-context.ts'
import { isTransientNetworkError } from '../../cloud/sync-errors.ts'

/** Documents can become visible a little out of order: a start looks back this far behind what was seen last. */
const OVERLAP_MS = 60_000
/** A listener gets all that it looks back on at once, and nothing else gets through meanwhile: pages bring the rest. */
const LISTENING_OVERLAP_MS = 2000
/** A listener keeps all that it has told of, and looks through it at every change: after so many it starts over. */
const MOST_HELD = 200
const RECOVERY_PAUSE_MS = 60_000
const RETRY_MS = 10_000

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

/** One page of what changed in the account after a time, the oldest change first. */
const changesPage = ({ userId, cloud }: Listening, since: number, last?: CloudDocument): Promise<CloudDocument[]> =>
  cloud.documents.query({ ...changesSince(userId, since), limit: PAGE, ...(last && { startAfter: last }) })

const changesSince = (userId: string, since: number): CloudQuery => ({
  collection: `users/${userId}/clipboard`,
  where: [['syncedAt', '>', cloudTime(Math.max(0, since))]],
  orderBy: ['syncedAt', 'asc'],
})

const timeOf = (document: CloudDocument) => readClipDocument(document).syncedAt

export function createCloudPull(context: SyncContext): CloudPull {
  const { published } = context
  let ownError: string | null = null
  /** What another step of sync had to say stays to be read: clips that arrive do not mend it. */
  function publishSynced(): void {
    const { status, error } = published.get()
    const isMended = status !== 'error' || error === ownError
    published.emitState({ lastSyncedAt: Date.now(), ...(isMended && { status: 'synced', error: null }) })
  }
  let lastRecoveryAt = 0
  let goOn = () => {}
  /** Ends with the steps that hold news. */
  let holding: Promise<unknown> = Promise.resolve()

  /** Tells of a failure; a refused one may only need a fresh sign-in, which restarts sync. */
  function fail(listening: Listening, error: Error): void {
    if (!listening.isCurrent()) return
    console.warn('[sync] clips of the account do not arrive:', error.message)
    publishFailure(published, error, 'Sync failed')
    ownError = published.get().error
    if (!isPermissionDeniedError(error) || Date.now() - lastRecoveryAt <= RECOVERY_PAUSE_MS) return
    lastRecoveryAt = Date.now()
    void context.session.refreshRestoredSession()
  }

  function listenFrom(anchor: number, listening: Listening, inbox: PullInbox): Unsubscribe {
    /** The server's time of each clip that the listener has told of. */
    const held = new Map<string, number>()
    let stop: Unsubscribe
    const next = async ({ changes, fromCache }: QuerySnapshot) => {
      if (!listening.isCurrent()) return
      // What vanishes from the cloud deletes nothing here: deletions are told by the documents themselves.
      const documents = changes.flatMap(({ kind, document }) => (kind === 'removed' ? [] : [document]))
      // Without a connection the first answer is empty, and says nothing.
      if (documents.length === 0 && fromCache) return
      if (inbox.isBehind) for (const document of documents) inbox.toldMeanwhile.set(document.id, timeOf(document))
      await inbox.take(documents.filter((document) => held.get(document.id) !== timeOf(document)))
      for (const document of documents) held.set(document.id, timeOf(document))
      if (!listening.isCurrent() || inbox.isBehind) return
      publishSynced()
      if (held.size <= MOST_HELD) return
      const comeAgain = [...held].filter(([, at]) => at > inbox.newest - LISTENING_OVERLAP_MS)
      // Hundreds of clips can change in one moment.
      if (comeAgain.length > MOST_HELD / 2) return
      stop()
      held.clear()
      for (const [id, at] of comeAgain) held.set(id, at)
      begin(inbox.newest)
    }
    const failed = (error: Error) => fail(listening, error)
    const begin = (since: number) => {
      stop = listening.cloud.documents.watchQuery(
        changesSince(listening.userId, since - LISTENING_OVERLAP_MS),
        (snapshot) => void next(snapshot).catch(failed),
        failed,
      )
    }
    begin(anchor)
    return () => stop()
  }

  /** Goes on where the connection was lost; rejects with any other failure. */
  async function patiently<Answer>(listening: Listening, step: () => Promise<Answer>): Promise<Answer | undefined> {
    for (let failures = 0; listening.isCurrent();) {
      try {
        return await step()
      } catch (error) {
        if (!isTransientNetworkError(error)) throw error
        // After a read without an answer there is a new connection, which may carry the next one at once.
        if (++failures === 1) continue
        if (listening.isCurrent()) published.emitState({ status: 'offline', error: null })
        await Promise.race([
          pause(RETRY_MS, undefined, { ref: false }),
          new Promise<void>((resolve) => (goOn = resolve)),
        ])
      }
    }
    return undefined
  }

  /**
   * Brings page after page into the library, each while the next one is on its way. Returns the last clip, or undefined
   * when listening ended on the way.
   */
  async function pullPages(
    listening: Listening,
    inbox: PullInbox,
    pageAfter: (last?: CloudDocument) => Promise<CloudDocument[]>,
    taken = () => {},
  ): Promise<{ last?: CloudDocument } | undefined> {
    const fetchAfter = (last?: CloudDocument) => {
      const page = patiently(listening, () => pageAfter(last))
      page.catch(() => {}) // It is reported when its turn comes.
      return page
    }
    let last: CloudDocument | undefined
    for (let next = fetchAfter(); ;) {
      const page = await next
      if (!page || !listening.isCurrent()) return undefined
      last = page.at(-1) ?? last
      const isLast = page.length < PAGE
      if (!isLast) next = fetchAfter(last)
      await inbox.take(page.filter((document) => timeOf(document) >= (inbox.toldMeanwhile.get(document.id) ?? 0)))
      if (!listening.isCurrent()) return undefined
      if (isLast) return { last }
      taken()
    }
  }

  /** The account's whole history: the first time on this device, or again because the user asked for it. */
  async function pullEverything(listening: Listening, inbox: PullInbox, listen: (anchor: number) => void) {
    const anchor = await patiently(listening, () => newestSyncedAt(listening))
    if (anchor === undefined || !listening.isCurrent()) return
    listen(anchor)
    // The newest clips are there after the first page.
    const done = await pullPages(listening, inbox, (last) => historyPage(listening, last), publishSynced)
    if (!done) return
    inbox.mayMoveCursor = true
    inbox.moveCursor(anchor)
    console.log(`[sync] initial full pull complete for ${listening.userId}`)
  }

  /** What changed since this device listened last. */
  async function pullChanges(cursor: number, listening: Listening, inbox: PullInbox, listen: (anchor: number) => void) {
    const done = await pullPages(listening, inbox, (last) => changesPage(listening, cursor - OVERLAP_MS, last))
    if (done) listen(Math.max(cursor, done.last ? readClipDocument(done.last).syncedAt : 0))
  }

  return {
    connectionIsBack: () => goOn(),
    holdNews(step) {
      const running = step()
      holding = Promise.allSettled([holding, running])
      return running
    },

    startListening(listening) {
      const cursor = getPullCursor(listening.userId)
      const historyWipe = watchHistoryWipe(context, listening)
      const inbox = new PullInbox(
        context,
        listening,
        () => Promise.all([historyWipe.settled(), holding]),
        cursor !== null,
      )
      const ends = [context.encryption.watchKeywrap(listening.userId), historyWipe.end]
      const listen = (anchor: number) => void ends.push(listenFrom(anchor, listening, inbox))
      published.emitState({ status: 'syncing' })
      const pulled =
        cursor === null ? pullEverything(listening, inbox, listen) : pullChanges(cursor, listening, inbox, listen)
      pulled.then(
        () => {
          if (!listening.isCurrent()) return
          inbox.finishBacklog()
          publishSynced()
        },
        (error: Error) => fail(listening, error),
      )
      return () => ends.forEach((end) => end())
    },
  }
}
