import { AsyncResource } from 'node:async_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import {
  CloudError,
  CloudMarker,
  type Cloud,
  type CloudDocument,
  type CloudDocuments,
  type CloudFields,
  type CloudQuery,
  type CloudUser,
  type CloudWrite,
  type QuerySnapshot,
} from '../main/cloud/cloud.ts'

type Listener = () => void

/** Waits until nothing goes on any more between engines and their cloud in memory: it all runs in turns of the event loop. */
export async function quiet(turns = 300): Promise<void> {
  for (let turn = 0; turn < turns; turn++) await nextTurn()
}

const isMap = (value: unknown): value is CloudFields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof CloudMarker)

const valueAt = (fields: CloudFields, field: string): unknown =>
  field.split('.').reduce<unknown>((value, key) => (isMap(value) ? value[key] : undefined), fields)

const RANKS = ['undefined', 'null', 'boolean', 'number', 'string', 'object']
const rank = (value: unknown) => RANKS.indexOf(value === null ? 'null' : typeof value)

function compare(a: unknown, b: unknown): number {
  if (rank(a) !== rank(b)) return rank(a) - rank(b)
  return (a as number) < (b as number) ? -1 : (a as number) > (b as number) ? 1 : 0
}

/**
 * The documents of a cloud that several engines share, without a network: for tests of the rules above the adapter.
 * Its times only rise, as the server's do.
 */
export class MemoryCloud {
  readonly documents = new Map<string, CloudFields>()
  readonly objects = new Map<string, Uint8Array>()
  readonly listeners = new Set<Listener>()
  /** Says which operations are refused, and with which code. */
  refuse: (operation: 'read' | 'write', path: string, userId: string) => string | null = () => null
  /** Every operation that reached the cloud: "read users/u1", "merge …". */
  readonly log: string[] = []
  #now = 0
  /** The server's own, whatever the devices' clocks say. */
  clock = () => Date.now()

  time(): number {
    return (this.#now = Math.max(this.#now + 1, this.clock()))
  }

  fields(path: string): CloudFields | undefined {
    return this.documents.get(path)
  }

  in(collection: string): CloudDocument[] {
    const depth = collection.split('/').length + 1
    return [...this.documents]
      .filter(([path]) => path.startsWith(`${collection}/`) && path.split('/').length === depth)
      .map(([path, fields]) => ({ id: path.slice(collection.length + 1), path, fields: structuredClone(fields) }))
  }

  apply(writes: readonly CloudWrite[]): void {
    for (const write of writes)
      if (write.kind === 'update' && !this.documents.has(write.path))
        throw new CloudError('not-found', `No document to update: ${write.path}`)
    const now = this.time()
    for (const write of writes) {
      this.log.push(`${write.kind} ${write.path}`)
      if (write.kind === 'delete') this.documents.delete(write.path)
      else this.documents.set(write.path, this.#changed(write, now))
    }
    // Listeners are told of a whole commit, and later than the write returns.
    setImmediate(() => this.listeners.forEach((tell) => tell()))
  }

  #changed({ kind, path, fields }: Exclude<CloudWrite, { kind: 'delete' }>, now: number): CloudFields {
    const known = kind === 'set' ? {} : structuredClone(this.documents.get(path) ?? {})
    for (const [key, value] of Object.entries(fields)) {
      const keys = kind === 'update' ? key.split('.') : [key]
      const last = keys.pop()!
      const target = keys.reduce((map, step) => (map[step] = isMap(map[step]) ? map[step] : {}) as CloudFields, known)
      put(target, last, value, kind === 'merge', now)
    }
    return known
  }

  find({ collection, where = [], orderBy, limit = Infinity, startAfter }: CloudQuery): CloudDocument[] {
    const [field, direction] = orderBy ?? ['__name__', 'asc']
    const sign = direction === 'desc' ? -1 : 1
    const of = ({ id, fields }: CloudDocument) => (field === '__name__' ? id : valueAt(fields, field))
    const order = (a: CloudDocument, b: CloudDocument) => sign * (compare(of(a), of(b)) || compare(a.id, b.id))
    const matches = ({ fields }: CloudDocument) =>
      where.every(([name, op, wanted]) => {
        const value = valueAt(fields, name)
        const limitValue = wanted instanceof CloudMarker ? wanted.amount : wanted
        if (rank(value) !== rank(limitValue)) return false
        const side = compare(value, limitValue)
        return { '==': side === 0, '>': side > 0, '>=': side >= 0, '<': side < 0, '<=': side <= 0 }[op]
      })
    const found = this.in(collection)
      .filter((document) => matches(document) && of(document) !== undefined)
      .toSorted(order)
    const from = typeof startAfter === 'string' ? { id: startAfter, path: '', fields: {} } : startAfter
    return (from ? found.filter((document) => order(document, from) > 0) : found).slice(0, limit)
  }
}

function put(target: CloudFields, key: string, value: unknown, isMerge: boolean, now: number): void {
  if (value === undefined) return
  if (value instanceof CloudMarker) {
    const before = typeof target[key] === 'number' ? target[key] : 0
    if (value.kind === 'remove') delete target[key]
    else target[key] = { 'server-time': now, increment: before + value.amount, time: value.amount }[value.kind]
  } else if (isMerge && isMap(value) && Object.keys(value).length > 0) {
    const map = (target[key] = isMap(target[key]) ? target[key] : {})
    for (const [inner, entry] of Object.entries(value)) put(map, inner, entry, true, now)
  } else if (isMap(value)) {
    const map: CloudFields = (target[key] = {})
    for (const [inner, entry] of Object.entries(value)) put(map, inner, entry, false, now)
  } else target[key] = structuredClone(value)
}

/** One device's connection to the cloud. */
export class MemoryConnection implements Cloud {
  #isOffline = false
  /** The next writes arrive, and their callers hear that they did not. */
  lostAnswers = 0
  #waiting: CloudWrite[][] = []
  #watches = new Set<{ check: Listener; lost: Listener; stop: Listener }>()
  readonly identity: Cloud['identity']

  constructor(
    readonly cloud: MemoryCloud,
    readonly userId: string,
  ) {
    const user: CloudUser = {
      uid: userId,
      email: `${userId}@example.com`,
      displayName: null,
      photoURL: null,
      hasPassword: true,
    }
    this.identity = { user } as Cloud['identity']
  }

  /** Reads fail; writes fail too, and arrive once the device is back, by `goOnline`. */
  get isOffline(): boolean {
    return this.#isOffline
  }
  set isOffline(isOffline: boolean) {
    this.#isOffline = isOffline
    if (isOffline) for (const watch of this.#watches) watch.lost()
  }

  #check(operation: 'read' | 'write', path: string): void {
    if (this.isOffline) throw new CloudError('unavailable', 'The client is offline.')
    const code = this.cloud.refuse(operation, path, this.userId)
    if (code) throw new CloudError(code, `Refused: ${path}`)
  }

  async #commit(writes: readonly CloudWrite[]): Promise<void> {
    await nextTurn()
    this.#commitNow(writes)
  }

  #commitNow(writes: readonly CloudWrite[]): void {
    if (this.isOffline) {
      this.#waiting.push([...writes])
      throw new CloudError('unavailable', 'The client is offline.')
    }
    for (const { path } of writes) this.#check('write', path)
    this.cloud.apply(writes)
    if (this.lostAnswers > 0 && this.lostAnswers--) throw new CloudError('unavailable', 'No answer came.')
  }

  async #read<Answer>(path: string, read: () => Answer): Promise<Answer> {
    await nextTurn()
    this.#check('read', path)
    this.cloud.log.push(`read ${path}`)
    return read()
  }

  readonly documents: CloudDocuments = {
    read: (path) =>
      this.#read(path, () => {
        const fields = this.cloud.documents.get(path)
        return fields ? { id: path.split('/').at(-1)!, path, fields: structuredClone(fields) } : null
      }),
    query: (query) => this.#read(query.collection, () => this.cloud.find(query)),
    merge: (path, fields) => this.#commit([{ kind: 'merge', path, fields }]),
    set: (path, fields) => this.#commit([{ kind: 'set', path, fields }]),
    update: (path, fields) => this.#commit([{ kind: 'update', path, fields }]),
    delete: (path) => this.#commit([{ kind: 'delete', path }]),
    writeAll: async (writes) => {
      for (let from = 0; from < writes.length; from += 400) await this.#commit(writes.slice(from, from + 400))
    },
    transaction: async (run) => {
      for (;;) {
        const seen = new Map<string, string>()
        const writes: CloudWrite[] = []
        const state = (path: string) => JSON.stringify(this.cloud.documents.get(path)) ?? ''
        const answer = await run({
          read: (path) => {
            seen.set(path, state(path))
            return this.documents.read(path)
          },
          write: (write) => void writes.push(write),
        })
        await nextTurn()
        if (this.isOffline) throw new CloudError('unavailable', 'The client is offline.')
        if ([...seen].some(([path, before]) => state(path) !== before)) continue
        if (writes.length > 0) this.#commitNow(writes)
        return answer
      }
    },
    watchDocument: (path, next, failed, { includeMetadataChanges = false } = {}) => {
      let before: string | undefined
      let last: CloudDocument | null = null
      return this.#watch(path, failed, includeMetadataChanges, (fromCache, isSourceNew) => {
        const fields = fromCache ? last?.fields : this.cloud.documents.get(path)
        const now = JSON.stringify(fields) ?? ''
        if (now === before && !isSourceNew) return
        before = now
        last = fields ? { id: path.split('/').at(-1)!, path, fields: structuredClone(fields) } : null
        next({ document: last, fromCache, hasPendingWrites: false })
      })
    },
    watchQuery: (query, next, failed, { includeMetadataChanges = false } = {}) => {
      let before: Map<string, string> | undefined
      let last: CloudDocument[] = []
      return this.#watch(query.collection, failed, includeMetadataChanges, (fromCache, isSourceNew) => {
        if (fromCache) return next({ documents: last, changes: [], fromCache, hasPendingWrites: false })
        last = this.cloud.find(query)
        const now = new Map(last.map((document) => [document.id, JSON.stringify(document.fields)]))
        const known = before ?? new Map<string, string>()
        const changes: QuerySnapshot['changes'] = last
          .filter(({ id }) => known.get(id) !== now.get(id))
          .map((document) => ({ kind: known.has(document.id) ? ('modified' as const) : ('added' as const), document }))
        for (const [id, fields] of known)
          if (!now.has(id))
            changes.push({
              kind: 'removed',
              document: { id, path: `${query.collection}/${id}`, fields: JSON.parse(fields) as CloudFields },
            })
        const isFirst = !before
        before = now
        if (isFirst || isSourceNew || changes.length > 0)
          next({ documents: last, changes, fromCache, hasPendingWrites: false })
      })
    },
  }

  #watch(
    path: string,
    failed: (error: CloudError) => void,
    hearsOfSource: boolean,
    tell: (fromCache: boolean, isSourceNew: boolean) => void,
  ): Listener {
    let isLost = false
    // What the listener does belongs to the device that listens, not to the one whose write it hears of.
    const check = AsyncResource.bind(() => {
      if (this.isOffline || !this.#watches.has(watch)) return
      const code = this.cloud.refuse('read', path, this.userId)
      if (code) {
        stop()
        return failed(new CloudError(code, `Refused: ${path}`))
      }
      const isBack = isLost
      isLost = false
      tell(false, isBack && hearsOfSource)
    })
    const lost = AsyncResource.bind(() => {
      if (hearsOfSource && !isLost) tell(true, true)
      isLost = true
    })
    const stop = () => {
      this.#watches.delete(watch)
      this.cloud.listeners.delete(check)
    }
    const watch = { check, lost, stop }
    this.#watches.add(watch)
    this.cloud.listeners.add(check)
    setImmediate(() => (this.isOffline ? lost() : check()))
    return stop
  }

  readonly objects: Cloud['objects'] = {
    uploadUrl: 'http://127.0.0.1:9',
    upload: async (path, given, _description, onProgress) => {
      const bytes = given instanceof Blob ? new Uint8Array(await given.arrayBuffer()) : given
      await nextTurn()
      this.#check('write', path)
      this.cloud.objects.set(path, bytes)
      onProgress?.(bytes.length, bytes.length)
    },
    list: (prefix) =>
      this.#read(prefix, () => [...this.cloud.objects.keys()].filter((path) => path.startsWith(prefix))),
    delete: async (path) => {
      await nextTurn()
      this.#check('write', path)
      this.cloud.objects.delete(path)
    },
  }

  call<Answer>(name: string): Promise<Answer> {
    return Promise.reject(new CloudError('not-found', `No function ${name}`))
  }

  /** Back on the network: what waited arrives first, then the listeners hear what they missed. */
  goOnline(): void {
    this.isOffline = false
    for (const writes of this.#waiting.splice(0)) {
      try {
        this.cloud.apply(writes)
      } catch (error) {
        if (!(error instanceof CloudError)) throw error
      }
    }
    for (const { check } of this.#watches) check()
  }

  async reconnect(): Promise<void> {
    await this.close()
  }

  /** What still waited is lost, as with a client that is let go of. */
  async close(): Promise<void> {
    this.#waiting = []
    for (const { stop } of this.#watches) stop()
  }
}
