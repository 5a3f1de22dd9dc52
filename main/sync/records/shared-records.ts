import { setImmediate as nextTurn } from 'node:timers/promises'
import { knownTime } from '../../../packages/shared/cloud-clip-document.ts'
import { readSharedState, writeSharedState, type SharedChange } from '../../core/shared-changes.ts'
import { shownText } from '../../core/shown-text.ts'
import { runInSlices } from '../../core/run-in-slices.ts'
import { isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import { writeWhatIsAllowed } from '../../cloud/allowed-writes.ts'
import {
  SERVER_TIME,
  type CloudDocument,
  type CloudFields,
  type CloudWrite,
  type QuerySnapshot,
} from '../../cloud/cloud.ts'
import { runningSync, type Listening, type SharedKind, type SyncContext } from '../sync-context.ts'
import { errorCode, isConnectionLoss } from '../../cloud/sync-errors.ts'
import { waitingAccount } from '../account/waiting-account.ts'

const RETRY_MS = 60_000
/** Items made ready for the cloud between two pauses. */
const SENT_AT_ONCE = 50

/** One kind of records that all devices of an account have alike, such as snippets. */
export interface SharedRecordKind<Item> {
  /** Its collection in the cloud, below the account. */
  name: string
  /** The field that holds the server's time of a write. */
  serverTime: string
  /** What this device has, by the id of the document. */
  all(): Map<string, Item>
  /** When an item was last changed that the cloud has never had; null for one that goes up only when it is touched. */
  ownSince(item: Item, userId: string): number | null
  /** Null where the account is encrypted and this device has no key: then it waits. */
  toFields(userId: string, item: Item): CloudFields | null
  /** Null for a document that cannot be read, or not yet. */
  read(document: CloudDocument): Item | null
  isSame(here: Item, there: Item): boolean
  /** Takes over an item of another device; returns whether anything can be seen of it. */
  store(item: Item): boolean
  /** Removes what another device has removed. */
  remove(id: string): void
  /** What goes with a document that is deleted. */
  alsoDeleted?(userId: string, id: string): Promise<CloudWrite[]>
  /** Something has changed here. */
  tell(): void
  /** Shown for a failure without words of its own. */
  failure: string
}

export interface SharedRecords extends Pick<SharedKind, 'startListening'> {
  /** The user changed an item here. Never rejects. */
  changed(id: string, at?: number): Promise<void>
  /** The user removed an item here. Never rejects. */
  removed(id: string): Promise<void>
}

/** What is known of an account's cloud, kept on disk at every change. */
interface Exchanged {
  userId: string
  known: Set<string>
  changes: Map<string, SharedChange>
}

const idIn = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/**
 * Keeps records alike on all devices. The newer change of an item wins; a removal wins over every change, also over a
 * newer one. What is changed while the cloud is away is written down and goes up later.
 */
export function createSharedRecords<Item>(context: SyncContext, kind: SharedRecordKind<Item>): SharedRecords {
  const { name } = kind
  let exchanged: Exchanged | null = null
  let taking: Promise<unknown> = Promise.resolve()
  let sending = Promise.resolve()
  let retryTimer: NodeJS.Timeout | undefined

  function exchangedWith(userId: string): Exchanged {
    if (exchanged?.userId === userId) return exchanged
    const { known, changes } = readSharedState(userId, name)
    return (exchanged = { userId, known: new Set(known), changes: new Map(Object.entries(changes)) })
  }
  const save = ({ userId, known, changes }: Exchanged) =>
    writeSharedState(userId, name, { known: [...known], changes: Object.fromEntries(changes) })

  /** When the document's content was last changed; 0 while the server has not confirmed it. */
  const changedAt = ({ fields }: CloudDocument) => {
    const confirmedAt = knownTime(fields[kind.serverTime])
    return confirmedAt && (knownTime(fields.updatedAt) || confirmedAt)
  }

  function readSafely(document: CloudDocument): Item | null {
    try {
      return kind.read(document)
    } catch (error) {
      console.warn(`[sync] skipping malformed ${name} ${document.id}:`, (error as Error).message)
      return null
    }
  }

  /** A few milliseconds at a time; returns whether anything has changed here. */
  function* take(userId: string, { documents, changes: news, fromCache }: QuerySnapshot): Generator<void, boolean> {
    const { known, changes } = exchangedWith(userId)
    const here = kind.all()
    let isChanged = false
    for (const { kind: change, document } of news) {
      yield
      const { id } = document
      const at = changedAt(document)
      if (change === 'removed' || !at) continue
      known.add(id)
      const own = changes.get(id)
      const there = own?.isRemoved || (own && own.at > at) ? null : readSafely(document)
      if (!there) continue
      changes.delete(id)
      const item = here.get(id)
      if ((!item || !kind.isSame(item, there)) && kind.store(there)) isChanged = true
    }
    // Without a connection a missing document means nothing.
    if (fromCache) return isChanged

    const there = new Set(documents.map(({ id }) => id))
    for (const id of [...known].filter((one) => !there.has(one))) {
      yield
      kind.remove(id)
      known.delete(id)
      changes.delete(id)
      if (here.has(id)) isChanged = true
    }
    for (const [id, item] of kind.all()) {
      const at = there.has(id) || changes.has(id) ? null : kind.ownSince(item, userId)
      if (at !== null) changes.set(id, { at })
    }
    return isChanged
  }

  async function receive({ userId, isCurrent }: Listening, snapshot: QuerySnapshot): Promise<void> {
    if (!isCurrent()) return
    const state = exchangedWith(userId)
    const before = state.known.size
    const isChanged = await runInSlices(take(userId, snapshot))
    if (snapshot.changes.length > 0 || state.known.size !== before) save(state)
    if (isChanged) kind.tell()
    if (state.changes.size > 0) void send(userId)
  }

  async function sendChanges(userId: string): Promise<void> {
    const running = runningSync(context)
    if (running?.userId !== userId || Date.now() < context.blockedWritesUntil) return
    const { known, changes } = exchangedWith(userId)
    const here = kind.all()
    const sent = new Map<string, SharedChange>()
    const writes: CloudWrite[] = []
    for (const [id, change] of Array.from(changes)) {
      if (sent.size % SENT_AT_ONCE === SENT_AT_ONCE - 1) await nextTurn()
      const path = `users/${userId}/${name}/${id}`
      const item = here.get(id)
      if (change.isRemoved) writes.push({ kind: 'delete', path }, ...((await kind.alsoDeleted?.(userId, id)) ?? []))
      else if (item) {
        const fields = kind.toFields(userId, item)
        if (!fields) continue
        // What another device has removed must not come back because it was changed here.
        const write = known.has(id) ? 'update' : 'merge'
        const times = { updatedAt: change.at, [kind.serverTime]: SERVER_TIME }
        writes.push({ kind: write, path, fields: { ...fields, ...times } })
      }
      sent.set(id, change)
    }
    if (sent.size === 0) return
    const refused = await writeWhatIsAllowed(running.cloud.documents, writes, `${name} batch`)
    settle(userId, sent, new Map(refused.map(({ path, error }) => [idIn(path), error])))
  }

  function settle(userId: string, sent: Map<string, SharedChange>, refused: Map<string, unknown>): void {
    const state = exchangedWith(userId)
    let isChanged = false
    for (const [id, change] of sent) {
      const error = refused.get(id)
      if (isBlockedWriteError(error)) continue
      if (state.changes.get(id) === change) state.changes.delete(id)
      if (errorCode(error) === 'not-found') {
        kind.remove(id)
        isChanged = true
      }
      if (change.isRemoved || error) state.known.delete(id)
      else state.known.add(id)
    }
    save(state)
    if (isChanged) kind.tell()
    for (const error of refused.values()) if (errorCode(error) !== 'not-found') throw error
  }

  function report(userId: string, error: unknown): void {
    if (isConnectionLoss(error)) context.published.emitState({ status: 'offline', error: null })
    else if (isBlockedWriteError(error)) context.encryption.recoverFromBlockedWrite(userId, error)
    else return context.published.emitState({ status: 'error', error: shownText(error, kind.failure) })
    clearTimeout(retryTimer)
    retryTimer = setTimeout(() => void send(userId), RETRY_MS).unref()
  }

  /** One run follows the other, so that the changes of an item arrive in their order. */
  function send(userId: string): Promise<void> {
    sending = sending.then(() => sendChanges(userId)).catch((error) => report(userId, error))
    return sending
  }

  async function note(id: string, change: SharedChange): Promise<void> {
    const userId = waitingAccount(context)
    if (!userId) return
    const state = exchangedWith(userId)
    state.changes.set(id, change)
    save(state)
    await send(userId)
  }

  return {
    changed: (id, at = Date.now()) => note(id, { at }),
    removed: (id) => note(id, { at: Date.now(), isRemoved: true }),
    startListening: (listening) =>
      listening.cloud.documents.watchQuery(
        { collection: `users/${listening.userId}/${name}` },
        (snapshot) => {
          taking = taking
            .then(() => receive(listening, snapshot))
            .catch((error: Error) => console.warn(`[sync] ${name} of other devices were not taken over:`, error))
        },
        (error) => {
          if (listening.isCurrent()) context.published.emitState({ status: 'error', error: error.message })
        },
        // Otherwise nothing tells that an answer from memory has become the server's.
        { includeMetadataChanges: true },
      ),
  }
}
