import { knownTime } from '../../../packages/shared/cloud-clip-document.ts'
import { readSharedState, writeSharedState, type SharedChange } from '../../core/shared-changes.ts'
import { shownText } from '../../core/shown-text.ts'
import { runInSlices } from '../../core/run-in-slices.ts'
import { E2eeLockedWriteError, isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import { readKeyId } from '../../crypto/keywrap.ts'
import { heldKeyId } from '../documents/clip-documents.ts'
import { inAllowedParts } from '../../cloud/allowed-writes.ts'
import {
  SERVER_TIME,
  type CloudDocument,
  type CloudFields,
  type CloudWrite,
  type QuerySnapshot,
} from '../../cloud/cloud.ts'
import { runningSync, type Listening, type SharedKind, type SyncContext } from '../sync-context.ts'
import { isConnectionLoss } from '../../cloud/sync-errors.ts'
import { isAccountBeingErased } from '../account/account-deletion.ts'
import { waitingAccount } from '../account/waiting-account.ts'
import { mayReplace } from '../which-change-wins.ts'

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

type Change = [id: string, change: SharedChange]

/** What is known of an account's cloud, kept on disk at every change. */
interface Exchanged {
  userId: string
  known: Map<string, number>
  changes: Map<string, SharedChange>
  /** Gone up from here for the first time: a snapshot from just before that can arrive after it, and lacks them. */
  untold: Set<string>
}

/** What became of a change that was to go up. */
type Outcome = 'written' | 'waits' | 'removed there' | { newer: CloudDocument }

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
  /** The server has told all that other devices changed: before, nothing goes up. */
  let isUpToDate = false

  function exchangedWith(userId: string): Exchanged {
    if (exchanged?.userId === userId) return exchanged
    const { known, changes } = readSharedState(userId, name)
    return (exchanged = {
      userId,
      known: new Map(Object.entries(known)),
      changes: new Map(Object.entries(changes)),
      untold: new Set(),
    })
  }
  const save = ({ userId, known, changes }: Exchanged) =>
    writeSharedState(userId, name, { known: Object.fromEntries(known), changes: Object.fromEntries(changes) })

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

  /** Takes over what another device has changed, unless a change made here stays; returns whether anything can be seen of it. */
  function takeOne({ known, changes }: Exchanged, document: CloudDocument, item: Item | undefined): boolean {
    const { id } = document
    const at = changedAt(document)
    if (!at) return false
    known.set(id, at)
    const own = changes.get(id)
    const there = own && (own.isRemoved || mayReplace(own, at)) ? null : readSafely(document)
    if (!there) return false
    changes.delete(id)
    return (!item || !kind.isSame(item, there)) && kind.store(there)
  }

  /** Ids of what the account had and has no more. Without a connection a missing document means nothing. */
  function vanished({ known, untold }: Exchanged, { documents, fromCache }: QuerySnapshot): string[] {
    const there = new Set(documents.map(({ id }) => id))
    return fromCache ? [] : [...known.keys()].filter((id) => !there.has(id) && !untold.has(id))
  }

  /** A few milliseconds at a time; returns whether anything has changed here. */
  function* take({ userId, isCurrent }: Listening, snapshot: QuerySnapshot): Generator<void, boolean> {
    const state = exchangedWith(userId)
    const { known, changes, untold } = state
    const { documents, changes: news, fromCache } = snapshot
    const here = kind.all()
    let isChanged = false
    const there = new Set(documents.map(({ id }) => id))
    for (const id of there) untold.delete(id)
    // What is gone goes first, and then what is here takes its changes over: a new one may have a trigger that they had.
    const isHere = ({ document }: { document: CloudDocument }) => Number(here.has(document.id))
    for (const id of vanished(state, snapshot)) {
      yield
      if (!isCurrent()) return isChanged
      kind.remove(id)
      known.delete(id)
      changes.delete(id)
      if (here.has(id)) isChanged = true
    }
    for (const { kind: change, document } of news.toSorted((a, b) => isHere(b) - isHere(a))) {
      yield
      if (!isCurrent()) return isChanged
      if (change !== 'removed' && takeOne(state, document, here.get(document.id))) isChanged = true
    }
    if (fromCache) return isChanged
    for (const [id, item] of kind.all()) {
      const at = there.has(id) || changes.has(id) ? null : kind.ownSince(item, userId)
      if (at !== null) changes.set(id, { at })
    }
    return isChanged
  }

  async function receive(listening: Listening, snapshot: QuerySnapshot): Promise<void> {
    const { userId, isCurrent } = listening
    if (!isCurrent()) return
    const state = exchangedWith(userId)
    const before = state.known.size
    if (vanished(state, snapshot).length > 0 && (await isAccountBeingErased(context, listening.cloud))) return
    const isChanged = await runInSlices(take(listening, snapshot))
    if (snapshot.changes.length > 0 || state.known.size !== before) save(state)
    if (isChanged) kind.tell()
    if (!isCurrent()) return
    isUpToDate = !snapshot.fromCache
    if (state.changes.size > 0) void send(userId)
  }

  /** Writes what still holds against the account as it is at that moment. */
  async function write(userId: string, group: readonly Change[], here: Map<string, Item>): Promise<void> {
    const { documents } = context.session.cloud!
    const { known, untold } = exchangedWith(userId)
    for (const [id] of group) if (!known.has(id)) untold.add(id)
    const pathOf = (id: string) => `users/${userId}/${name}/${id}`
    const removed = group.filter(([, { isRemoved }]) => isRemoved)
    const alsoDeleted = await Promise.all(removed.map(([id]) => kind.alsoDeleted?.(userId, id) ?? []))
    const outcomes = await documents.transaction(async (transaction) => {
      const [keyId, ...found] = await Promise.all([
        readKeyId(transaction, userId),
        ...group.map(([id, { isRemoved }]) => (isRemoved || !known.has(id) ? null : transaction.read(pathOf(id)))),
      ])
      // Another device has changed the account's encryption: as it is made here now, nothing may go up.
      if (keyId !== heldKeyId(context, userId)) throw new E2eeLockedWriteError()
      for (const one of alsoDeleted.flat()) transaction.write(one)
      return group.map(([id, change], place): Outcome => {
        const path = pathOf(id)
        const item = here.get(id)
        const there = found[place]
        if (change.isRemoved) transaction.write({ kind: 'delete', path })
        else if (item) {
          // What another device has removed must not come back because it was changed here.
          if (known.has(id) && !there) return 'removed there'
          if (there && !mayReplace(change, changedAt(there))) return { newer: there }
          const fields = kind.toFields(userId, item)
          if (!fields) return 'waits'
          const times = { updatedAt: change.at, [kind.serverTime]: SERVER_TIME }
          transaction.write({ kind: there ? 'update' : 'merge', path, fields: { ...fields, ...times } })
        }
        return 'written'
      })
    })
    settle(userId, group, outcomes, here)
  }

  function settle(userId: string, group: readonly Change[], outcomes: Outcome[], here: Map<string, Item>): void {
    const state = exchangedWith(userId)
    let isChanged = false
    for (const [place, [id, change]] of group.entries()) {
      const outcome = outcomes[place]!
      if (outcome === 'waits') continue
      if (state.changes.get(id) === change) state.changes.delete(id)
      if (outcome === 'removed there') {
        kind.remove(id)
        isChanged = true
      }
      if (typeof outcome === 'object') isChanged = takeOne(state, outcome.newer, here.get(id)) || isChanged
      else if (outcome === 'written' && !change.isRemoved) state.known.set(id, change.at)
      else state.known.delete(id)
    }
    save(state)
    if (isChanged) kind.tell()
  }

  async function sendChanges(userId: string): Promise<void> {
    const isRunning = () => runningSync(context)?.userId === userId && isUpToDate
    const { changes } = exchangedWith(userId)
    const here = kind.all()
    const all = [...changes]
    for (let from = 0; from < all.length; from += SENT_AT_ONCE) {
      if (!isRunning() || Date.now() < context.blockedWritesUntil) return
      const group = all.slice(from, from + SENT_AT_ONCE)
      const refused = await inAllowedParts(group, (part) => write(userId, part, here), `${name} batch`)
      for (const {
        item: [id, change],
        error,
      } of refused)
        if (!isBlockedWriteError(error) && changes.get(id) === change) changes.delete(id)
      if (refused[0]) throw refused[0].error
    }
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

  async function note(id: string, { at, isRemoved }: SharedChange): Promise<void> {
    const userId = waitingAccount(context)
    if (!userId) return
    const state = exchangedWith(userId)
    state.changes.set(id, { at: at + context.clockBehind, over: state.known.get(id), isRemoved })
    save(state)
    await send(userId)
  }

  return {
    changed: (id, at = Date.now()) => note(id, { at }),
    removed: (id) => note(id, { at: Date.now(), isRemoved: true }),
    startListening(listening) {
      isUpToDate = false
      return listening.cloud.documents.watchQuery(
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
      )
    },
  }
}
