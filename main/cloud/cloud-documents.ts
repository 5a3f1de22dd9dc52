import type { DocumentData, DocumentSnapshot, Firestore, QueryDocumentSnapshot, WriteBatch } from 'firebase/firestore'
import type * as ClientLibrary from './client-library.ts'
import { asCloudError, unreachable } from './cloud-failures.ts'
import {
  CloudMarker,
  cloudTime,
  type CloudDocument,
  type CloudDocuments,
  type CloudError,
  type CloudFields,
  type CloudQuery,
  type CloudWrite,
  type Unsubscribe,
} from './cloud.ts'
import { watchNetworkReturn } from './network-return.ts'

/**
 * A server that is there answers within moments; a connection that died in the computer's sleep never does. On a slow
 * line a large answer takes longer, so the limit grows with each read that fails.
 */
const READ_LIMIT_MS = 10_000
const LONGEST_READ_LIMIT_MS = 120_000
const WRITE_LIMIT_MS = 30_000

/** The service takes 500 writes and 10 MiB at once. */
const BATCH_WRITES = 400
const BATCH_CHARACTERS = 4_000_000

interface Snapshot {
  metadata: { fromCache: boolean; hasPendingWrites: boolean }
}

interface DocumentConnection {
  documents: CloudDocuments
  /** Drops the client with everything that waits in it, and begins with a new one. */
  reconnect(): Promise<void>
  close(): void
}

/** `open` makes a new client for the documents, which stand at `address`. */
export function connectDocuments(
  library: typeof ClientLibrary,
  open: () => Firestore,
  address: { host: string; port: number },
): DocumentConnection {
  let store = open()
  const network = watchNetworkReturn(address, reconnect)
  /** Fails everything that waits for an answer: the client drops such work in silence when it ends. */
  const waiting = new Set<(error: Error) => void>()
  const watches = new Set<{ attach: () => Unsubscribe; stop: Unsubscribe }>()
  let readLimitMs = READ_LIMIT_MS
  let isClosed = false

  function within<T>(limitMs: number, work: Promise<T>, onLimit?: () => void): Promise<T> {
    return new Promise<T>((resolve, reject) => {
      const fail = (error: unknown) => {
        finish()
        reject(asCloudError(error))
      }
      const finish = () => {
        clearTimeout(timer)
        waiting.delete(fail)
      }
      const timer = setTimeout(() => {
        fail(unreachable())
        onLimit?.()
      }, limitMs)
      waiting.add(fail)
      work.then((value) => {
        finish()
        resolve(value)
      }, fail)
    })
  }

  async function reading<T>(work: Promise<T>): Promise<T> {
    const begun = performance.now()
    const answer = await within(readLimitMs, work, () => {
      readLimitMs = Math.min(readLimitMs * 2, LONGEST_READ_LIMIT_MS)
      void reconnect()
    })
    readLimitMs = Math.max(READ_LIMIT_MS, Math.min((performance.now() - begun) * 3, LONGEST_READ_LIMIT_MS))
    return answer
  }

  async function reconnect(): Promise<void> {
    // A read that began as the program ended has had no answer.
    if (isClosed) return
    // Those that are still listening would hear the end as a failure.
    for (const watch of watches) watch.stop()
    // On a dead connection the old client may never say that it has ended.
    library.terminate(store).catch(() => {})
    store = open()
    dropWaiting()
    for (const watch of watches) watch.stop = watch.attach()
  }

  function watched(attach: () => Unsubscribe): Unsubscribe {
    const watch = { attach, stop: attach() }
    watches.add(watch)
    return () => {
      if (watches.delete(watch)) watch.stop()
    }
  }

  const encode = (value: unknown): unknown => {
    if (value instanceof CloudMarker) {
      switch (value.kind) {
        case 'server-time':
          return library.serverTimestamp()
        case 'remove':
          return library.deleteField()
        case 'increment':
          return library.increment(value.amount)
        case 'time':
          return library.Timestamp.fromMillis(value.amount)
      }
    }
    if (Array.isArray(value)) return value.map(encode)
    return isPlainMap(value) ? encodeFields(value) : value
  }
  const encodeFields = (fields: CloudFields): DocumentData =>
    Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, encode(value)]))

  const decode = (value: unknown): unknown => {
    if (value instanceof library.Timestamp) return value.toMillis()
    if (Array.isArray(value)) return value.map(decode)
    return isPlainMap(value) ? decodeFields(value) : value
  }
  const decodeFields = (fields: CloudFields): CloudFields =>
    Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, decode(value)]))

  const found = (snapshot: QueryDocumentSnapshot): CloudDocument => ({
    id: snapshot.id,
    path: snapshot.ref.path,
    fields: decodeFields(snapshot.data()),
  })
  const foundOrNull = (snapshot: DocumentSnapshot) => (snapshot.exists() ? found(snapshot) : null)

  function put(batch: Pick<WriteBatch, 'set' | 'update' | 'delete'>, write: CloudWrite): void {
    const target = library.doc(store, write.path)
    if (write.kind === 'delete') batch.delete(target)
    else if (write.kind === 'merge') batch.set(target, encodeFields(write.fields), { merge: true })
    else if (write.kind === 'set') batch.set(target, encodeFields(write.fields))
    else {
      const [first, ...rest] = Object.entries(write.fields).filter(([, value]) => value !== undefined)
      if (!first) return
      const path = (key: string) => new library.FieldPath(...key.split('.'))
      batch.update(
        target,
        path(first[0]),
        encode(first[1]),
        ...rest.flatMap(([key, value]) => [path(key), encode(value)]),
      )
    }
  }

  async function commit(writes: readonly CloudWrite[]): Promise<void> {
    const batch = library.writeBatch(store)
    for (const write of writes) put(batch, write)
    await within(WRITE_LIMIT_MS, batch.commit())
  }

  function build({ collection, where = [], orderBy, limit, startAfter }: CloudQuery) {
    const byId = library.documentId()
    const [field, direction] = orderBy ?? []
    const isByTime = where.some(([name, , value]) => name === field && value instanceof CloudMarker)
    return library.query(
      library.collection(store, collection),
      ...where.map(([name, op, value]) => library.where(name, op, encode(value))),
      ...(field && field !== '__name__' ? [library.orderBy(field, direction)] : []),
      ...(field ? [library.orderBy(byId, direction)] : []),
      ...(typeof startAfter === 'string' ? [library.startAfter(startAfter)] : []),
      ...(typeof startAfter === 'object'
        ? [library.startAfter(...placeOf(startAfter, field, isByTime).map(encode))]
        : []),
      ...(limit === undefined ? [] : [library.limit(limit)]),
    )
  }

  /** Only listeners that hear of every change of their source know whether there is a connection. */
  const sourceOf = ({ metadata }: Snapshot, hearsAll: boolean) => {
    const { fromCache, hasPendingWrites } = metadata
    if (hearsAll) network.tell(!fromCache)
    return { fromCache, hasPendingWrites }
  }

  const documents: CloudDocuments = {
    async read(path) {
      return foundOrNull(await reading(library.getDocFromServer(library.doc(store, path))))
    },
    async query(query) {
      const { docs } = await reading(library.getDocsFromServer(build(query)))
      return docs.map(found)
    },
    merge: (path, fields) => commit([{ kind: 'merge', path, fields }]),
    set: (path, fields) => commit([{ kind: 'set', path, fields }]),
    update: (path, fields) => commit([{ kind: 'update', path, fields }]),
    delete: (path) => commit([{ kind: 'delete', path }]),
    async writeAll(writes) {
      for (const batch of batches(writes)) await commit(batch)
    },
    transaction: (run) =>
      within(
        WRITE_LIMIT_MS,
        library.runTransaction(store, (transaction) =>
          run({
            read: async (path) => foundOrNull(await transaction.get(library.doc(store, path))),
            write: (write) => put(transaction as unknown as WriteBatch, write),
          }),
        ),
      ),
    watchDocument: (path, next, failed, { includeMetadataChanges = false } = {}) =>
      watched(() =>
        library.onSnapshot(
          library.doc(store, path),
          { includeMetadataChanges },
          (snapshot) => next({ document: foundOrNull(snapshot), ...sourceOf(snapshot, includeMetadataChanges) }),
          (error) => failed(asCloudError(error) as CloudError),
        ),
      ),
    watchQuery: (query, next, failed, { includeMetadataChanges = false } = {}) =>
      watched(() =>
        library.onSnapshot(
          build(query),
          { includeMetadataChanges },
          (snapshot) =>
            next({
              // Most listeners need only the changes, and there can be hundreds of others.
              get documents() {
                return snapshot.docs.map(found)
              },
              changes: snapshot.docChanges().map(({ type, doc }) => ({ kind: type, document: found(doc) })),
              ...sourceOf(snapshot, includeMetadataChanges),
            }),
          (error) => failed(asCloudError(error) as CloudError),
        ),
      ),
  }

  const dropWaiting = () => {
    for (const fail of waiting) fail(unreachable())
  }
  return {
    documents,
    reconnect,
    close() {
      isClosed = true
      network.stop()
      for (const watch of watches) watch.stop()
      watches.clear()
      dropWaiting()
    },
  }
}

const isPlainMap = (value: unknown): value is CloudFields =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype

/** Times that the server set are read as numbers here, but a query has to send them back as times. */
function placeOf({ id, fields }: CloudDocument, field: string | undefined, isByTime: boolean): unknown[] {
  if (!field || field === '__name__') return [id]
  return [isByTime ? cloudTime(fields[field] as number) : fields[field], id]
}

function* batches(writes: readonly CloudWrite[]): Generator<CloudWrite[]> {
  let batch: CloudWrite[] = []
  let characters = 0
  for (const write of writes) {
    const size = write.kind === 'delete' ? 0 : JSON.stringify(write.fields).length
    if (batch.length === BATCH_WRITES || (batch.length > 0 && characters + size > BATCH_CHARACTERS)) {
      yield batch
      batch = []
      characters = 0
    }
    batch.push(write)
    characters += size
  }
  if (batch.length > 0) yield batch
}
