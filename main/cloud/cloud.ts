/**
 * The account's cloud as the rest of the program sees it: documents, objects, functions and who is signed in. Only the
 * adapter beside this file knows the client library. Every failure is a `CloudError`.
 */

export type Unsubscribe = () => void

/** Documents in one answer. The client library decodes a whole answer at once, and everything else waits for it. */
export const PAGE = 60

/** A failure of the cloud. `code` has no service prefix: "unavailable", "permission-denied", "email-already-in-use". */
export class CloudError extends Error {
  override name = 'CloudError'
  readonly code: string
  /** `message` is fit to be shown. */
  constructor(code: string, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/** Times that the server set are read as milliseconds since the epoch, null until it did. Absent (`undefined`) values are left out of writes. */
export type CloudFields = Record<string, unknown>

/** Values that the server fills in when it takes the write. */
export class CloudMarker {
  readonly kind: 'server-time' | 'remove' | 'increment' | 'time'
  readonly amount: number
  constructor(kind: CloudMarker['kind'], amount = 0) {
    this.kind = kind
    this.amount = amount
  }
}
export const SERVER_TIME = new CloudMarker('server-time')
/** Removes a field in a merge or an update. */
export const REMOVE_FIELD = new CloudMarker('remove')
export const increment = (by: number) => new CloudMarker('increment', by)
/** A time to compare with those that the server set. */
export const cloudTime = (ms: number) => new CloudMarker('time', ms)

export interface CloudDocument {
  id: string
  path: string
  fields: CloudFields
}

export interface CloudQuery {
  /** Path of the collection, such as "users/u1/clipboard". */
  collection: string
  where?: readonly [field: string, op: '==' | '>' | '>=' | '<' | '<=', value: unknown][]
  /** Several documents may share a value: they are ordered by id within it. "__name__" orders by id alone. */
  orderBy?: readonly [field: string, direction: 'asc' | 'desc']
  limit?: number
  /** Goes on behind this document of an earlier page, or behind this id where the order is by id. */
  startAfter?: CloudDocument | string
}

interface SnapshotSource {
  /** Not confirmed by the server: an empty or missing answer means nothing then. */
  fromCache: boolean
  hasPendingWrites: boolean
}
export interface DocumentSnapshot extends SnapshotSource {
  /** Null when there is none. */
  document: CloudDocument | null
}
export interface QuerySnapshot extends SnapshotSource {
  documents: CloudDocument[]
  changes: { kind: 'added' | 'modified' | 'removed'; document: CloudDocument }[]
}
interface WatchOptions {
  /** Tells also when only `fromCache` or `hasPendingWrites` changed. */
  includeMetadataChanges?: boolean
}

export type CloudWrite =
  { kind: 'merge' | 'set' | 'update'; path: string; fields: CloudFields } | { kind: 'delete'; path: string }

export interface CloudTransaction {
  /** Reads come before writes. */
  read(path: string): Promise<CloudDocument | null>
  write(write: CloudWrite): void
}

/**
 * Reads ask the server, never a cache, and fail as "unavailable" after a time limit. Writes made offline wait; the
 * promise of one that is not taken in time fails as "unavailable", though the write may still arrive later.
 */
export interface CloudDocuments {
  read(path: string): Promise<CloudDocument | null>
  query(query: CloudQuery): Promise<CloudDocument[]>
  /** Adds to what is there, map by map; makes the document when there is none. */
  merge(path: string, fields: CloudFields): Promise<void>
  set(path: string, fields: CloudFields): Promise<void>
  /** Fails as "not-found" when there is none. Keys may be paths ("metadata.caption"); a map given whole replaces. */
  update(path: string, fields: CloudFields): Promise<void>
  delete(path: string): Promise<void>
  /** All or nothing; any number: more than the service's limit go in several batches, one after another. */
  writeAll(writes: readonly CloudWrite[]): Promise<void>
  transaction<T>(run: (transaction: CloudTransaction) => Promise<T>): Promise<T>
  watchDocument(
    path: string,
    next: (snapshot: DocumentSnapshot) => void,
    failed: (error: CloudError) => void,
    options?: WatchOptions,
  ): Unsubscribe
  watchQuery(
    query: CloudQuery,
    next: (snapshot: QuerySnapshot) => void,
    failed: (error: CloudError) => void,
    options?: WatchOptions,
  ): Unsubscribe
}

export interface CloudUser {
  uid: string
  email: string
  displayName: string | null
  photoURL: string | null
  /** Signs in with a password (too). */
  hasPassword: boolean
}

interface StoredAccount {
  uid: string
  email: string
  refreshToken: string
  /** Spares one refresh where it is known; good until `expiresAt`, epoch ms. */
  idToken?: string
  expiresAt?: number
}

export interface CloudIdentity {
  readonly user: CloudUser | null
  /** Called at once, then at every change of who is signed in, before the operation that makes it resolves. */
  onUser(listener: (user: CloudUser | null) => void): Unsubscribe
  /** The credential that signs in again at the next start: at once, then whenever it is new, before `onUser` tells. */
  onRefreshToken(listener: (refreshToken: string) => void): Unsubscribe
  signIn(email: string, password: string): Promise<CloudUser>
  signUp(email: string, password: string): Promise<CloudUser>
  signInWithGoogle(idToken: string, accessToken: string): Promise<CloudUser>
  signInWithApple(idToken: string, rawNonce: string): Promise<CloudUser>
  /** Makes the user of a stored credential the signed-in one. */
  adopt(account: StoredAccount): Promise<void>
  /** Proves the current password first. */
  changePassword(currentPassword: string, newPassword: string): Promise<void>
  /** Proves the password of the signed-in account again, and changes nothing. */
  reauthenticate(password: string): Promise<void>
  signOut(): Promise<void>
  idToken(options?: { refresh?: boolean }): Promise<string>
}

interface ObjectDescription {
  contentType: string
  metadata: Record<string, string>
}
export interface CloudObjects {
  /** Takes files that are too large for `upload`, in pieces. */
  readonly uploadUrl: string
  upload(
    path: string,
    /** A blob of a file is read as it is sent. */
    bytes: Uint8Array | Blob,
    description: ObjectDescription,
    onProgress?: (loaded: number, total: number) => void,
    signal?: AbortSignal,
  ): Promise<void>
  /** Paths of all objects below a prefix, at any depth. */
  list(prefix: string): Promise<string[]>
  /** One that is missing already counts as deleted. */
  delete(path: string): Promise<void>
}

export interface Cloud {
  readonly documents: CloudDocuments
  readonly identity: CloudIdentity
  readonly objects: CloudObjects
  /** Calls a function of the backend; `Answer` is what its contract promises, callers check what they use. */
  call<Answer = unknown>(name: string, data?: unknown): Promise<Answer>
  /**
   * Lets go of a connection that may be dead, as after sleep: what waits fails as "unavailable", and every listener
   * begins again with a first snapshot. Happens by itself when reads get no answer.
   */
  reconnect(): Promise<void>
  close(): Promise<void>
}
