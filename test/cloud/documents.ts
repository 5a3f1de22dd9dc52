import type { CommitResult, Document, Fields, Filter, Query, Timestamp, Value, Write } from './firestore-messages.ts'

const MAX_DOCUMENT_BYTES = 1024 * 1024

/** A refusal with the code that the document service gives it. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message)
  }
}

/** The account's documents, kept as the service keeps them; every commit is all or nothing. */
export class Documents {
  readonly #documents = new Map<string, Document>()
  /** Names of documents by a text that they hold: the service has an index for every field, this one needs it for hashes. */
  readonly #byHash = new Map<string, Set<string>>()
  readonly #listeners = new Set<(changed: string[]) => void>()
  #lastMicros = 0n

  /** Times never repeat: transactions tell versions apart by them. */
  now(): Timestamp {
    const micros = BigInt(Date.now()) * 1000n
    this.#lastMicros = micros > this.#lastMicros ? micros : this.#lastMicros + 1n
    return {
      seconds: String(this.#lastMicros / 1_000_000n),
      nanos: Number(this.#lastMicros % 1_000_000n) * 1000,
    }
  }

  get(name: string): Document | undefined {
    return this.#documents.get(name)
  }

  /** Every document, for tests that look at what is kept. */
  all(): Document[] {
    return [...this.#documents.values()]
  }

  onCommit(listener: (changed: string[]) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  commit(writes: readonly Write[]): CommitResult {
    const commitTime = this.now()
    const staged = new Map<string, Document | null>()
    const current = (name: string) => (staged.has(name) ? staged.get(name)! : (this.#documents.get(name) ?? null))
    const writeResults = writes.map((write) => {
      const name = write.update?.name ?? write.delete ?? write.verify ?? ''
      const before = current(name)
      checkPrecondition(write, name, before)
      if (write.delete) staged.set(name, null)
      if (!write.update) return { updateTime: commitTime, transformResults: [] }
      const fields = write.updateMask
        ? masked(before?.fields ?? {}, write.update.fields, write.updateMask.fieldPaths)
        : structuredClone(write.update.fields)
      const transformResults = write.updateTransforms.map(({ fieldPath, increment }) => {
        const path = splitPath(fieldPath)
        const value = increment ? sum(valueAt(fields, path), increment) : { timestampValue: commitTime }
        setAt(fields, path, value)
        return value
      })
      const size = sizeOfMap(fields)
      if (size > MAX_DOCUMENT_BYTES)
        throw new Refusal(
          'INVALID_ARGUMENT',
          `Document '${name}' cannot be written because its size (${size}) is over 1 MiB.`,
        )
      staged.set(name, { name, fields, createTime: before?.createTime ?? commitTime, updateTime: commitTime })
      return { updateTime: commitTime, transformResults }
    })
    for (const [name, document] of staged) this.#put(name, document)
    if (staged.size > 0) for (const tell of this.#listeners) tell([...staged.keys()])
    return { commitTime, writeResults }
  }

  #put(name: string, document: Document | null): void {
    const before = this.#documents.get(name)?.fields.hash?.stringValue
    const hash = document?.fields.hash?.stringValue
    if (before !== undefined && before !== hash) this.#byHash.get(before)?.delete(name)
    if (hash !== undefined) this.#byHash.set(hash, (this.#byHash.get(hash) ?? new Set()).add(name))
    if (document) this.#documents.set(name, document)
    else this.#documents.delete(name)
  }

  #candidates({ where }: Query): Document[] {
    const { fieldFilter } = where ?? {}
    const hash = fieldFilter?.field.fieldPath === 'hash' && fieldFilter.op === 'EQUAL' && fieldFilter.value.stringValue
    return hash ? [...(this.#byHash.get(hash) ?? [])].map((name) => this.#documents.get(name)!) : this.all()
  }

  query(parent: string, query: Query): Document[] {
    const { startAt, limit } = query
    let found = this.#candidates(query)
      .filter((document) => matches(document, parent, query))
      .toSorted((a, b) => order(a, sortKey(b, query), query))
    if (startAt)
      found = found.filter((document) => {
        const side = order(document, startAt.values, query)
        return startAt.before ? side >= 0 : side > 0
      })
    return limit ? found.slice(0, limit.value) : found
  }
}

function checkPrecondition({ currentDocument }: Write, name: string, before: Document | null): void {
  if (!currentDocument) return
  const { exists, updateTime } = currentDocument
  if (exists === true && !before) throw new Refusal('NOT_FOUND', `No document to update: ${name}`)
  if (exists === false && before) throw new Refusal('ALREADY_EXISTS', `Document already exists: ${name}`)
  if (updateTime && (!before || compareTimes(before.updateTime, updateTime) !== 0))
    throw new Refusal('FAILED_PRECONDITION', `The stored version does not match the required base version: ${name}`)
}

function masked(before: Fields, given: Fields, paths: readonly string[]): Fields {
  const fields = structuredClone(before)
  for (const fieldPath of paths) {
    const path = splitPath(fieldPath)
    setAt(fields, path, valueAt(given, path))
  }
  return fields
}

/** Keys that are not plain names stand in backticks, with a backslash before a backtick or backslash of their own. */
function splitPath(path: string): string[] {
  return [...path.matchAll(/`((?:\\.|[^`\\])*)`|[^.`]+/g)].map(([plain, quoted]) =>
    quoted === undefined ? plain : quoted.replaceAll(/\\(.)/g, '$1'),
  )
}

function valueAt(fields: Fields, path: readonly string[]): Value | undefined {
  let value: Value | undefined = { mapValue: { fields } }
  for (const key of path)
    value = value?.mapValue && Object.hasOwn(value.mapValue.fields, key) ? value.mapValue.fields[key] : undefined
  return value
}

function setAt(fields: Fields, path: readonly string[], value: Value | undefined): void {
  let map = fields
  for (const key of path.slice(0, -1)) {
    const inner: Value = map[key]?.mapValue ? map[key] : { mapValue: { fields: {} } }
    if (value === undefined && !map[key]?.mapValue) return
    map[key] = inner
    map = inner.mapValue!.fields
  }
  if (value === undefined) delete map[path.at(-1)!]
  else map[path.at(-1)!] = structuredClone(value)
}

const numberOf = (value?: Value) =>
  value?.integerValue === undefined ? value?.doubleValue : Number(value.integerValue)

function sum(before: Value | undefined, by: Value): Value {
  const total = (numberOf(before) ?? 0) + numberOf(by)!
  return by.integerValue !== undefined && before?.doubleValue === undefined
    ? { integerValue: String(total) }
    : { doubleValue: total }
}

/** Of a query without its cursor and limit. */
export function matches(document: Document, parent: string, { from, where, orderBy }: Query): boolean {
  const collection = `${parent}/${from[0]!.collectionId}/`
  if (!document.name.startsWith(collection) || document.name.slice(collection.length).includes('/')) return false
  return (!where || passes(document, where)) && orderBy.every(({ field }) => fieldOf(document, field.fieldPath))
}

function passes(document: Document, { compositeFilter, fieldFilter, unaryFilter }: Filter): boolean {
  if (compositeFilter) return compositeFilter.filters.every((filter) => passes(document, filter))
  if (unaryFilter?.op === 'IS_NULL') return fieldOf(document, unaryFilter.field.fieldPath)?.nullValue !== undefined
  if (!fieldFilter) throw new Refusal('INVALID_ARGUMENT', 'This kind of filter is not known here.')
  const value = fieldOf(document, fieldFilter.field.fieldPath)
  if (!value || rank(value) !== rank(fieldFilter.value)) return false
  const side = compare(value, fieldFilter.value)
  switch (fieldFilter.op) {
    case 'EQUAL':
      return side === 0
    case 'GREATER_THAN':
      return side > 0
    case 'GREATER_THAN_OR_EQUAL':
      return side >= 0
    case 'LESS_THAN':
      return side < 0
    case 'LESS_THAN_OR_EQUAL':
      return side <= 0
    default:
      throw new Refusal('INVALID_ARGUMENT', `The operator ${fieldFilter.op} is not known here.`)
  }
}

const fieldOf = (document: Document, path: string): Value | undefined =>
  path === '__name__' ? { referenceValue: document.name } : valueAt(document.fields, splitPath(path))

const sortKey = (document: Document, { orderBy }: Query) =>
  orderBy.map(({ field }) => fieldOf(document, field.fieldPath)!)

function order(document: Document, key: readonly Value[], { orderBy }: Query): number {
  for (const [index, { field, direction }] of orderBy.entries()) {
    if (!key[index]) break
    const side = compare(fieldOf(document, field.fieldPath)!, key[index])
    if (side !== 0) return direction === 'DESCENDING' ? -side : side
  }
  return 0
}

/** Values of different kinds are ordered by kind; whole and broken numbers are one. */
const KINDS: readonly (readonly (keyof Value)[])[] = [
  ['nullValue'],
  ['booleanValue'],
  ['integerValue', 'doubleValue'],
  ['timestampValue'],
  ['stringValue'],
  ['bytesValue'],
  ['referenceValue'],
  ['arrayValue'],
  ['mapValue'],
]
const rank = (value: Value) => KINDS.findIndex((kinds) => kinds.some((kind) => value[kind] !== undefined))

function compareTimes(a: Timestamp, b: Timestamp): number {
  return Number(a.seconds) - Number(b.seconds) || a.nanos - b.nanos
}

function compare(a: Value, b: Value): number {
  if (rank(a) !== rank(b)) return rank(a) - rank(b)
  if (a.timestampValue) return compareTimes(a.timestampValue, b.timestampValue!)
  if (a.booleanValue !== undefined) return Number(a.booleanValue) - Number(b.booleanValue)
  if (numberOf(a) !== undefined) return numberOf(a)! - numberOf(b)!
  if (a.arrayValue || a.mapValue) return JSON.stringify(a) === JSON.stringify(b) ? 0 : 1
  const bytes = ({ stringValue, bytesValue, referenceValue }: Value) =>
    bytesValue ?? Buffer.from(stringValue ?? referenceValue ?? '')
  return Buffer.compare(bytes(a), bytes(b))
}

function sizeOfMap(fields: Fields): number {
  return Object.entries(fields).reduce((size, [key, value]) => size + Buffer.byteLength(key) + 1 + sizeOf(value), 0)
}

function sizeOf({ stringValue, bytesValue, arrayValue, mapValue }: Value): number {
  if (stringValue !== undefined) return Buffer.byteLength(stringValue) + 1
  if (bytesValue) return bytesValue.length
  if (arrayValue) return arrayValue.values.reduce((size, value) => size + sizeOf(value), 0)
  return mapValue ? sizeOfMap(mapValue.fields) : 8
}
