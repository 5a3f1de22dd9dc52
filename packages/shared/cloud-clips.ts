import { byteCount, firstSize } from './byte-counts.ts'
import { CLIP_TYPES, type ClipboardItem, type ClipType } from './clip.ts'
import { isRecoveryCodeClip } from './recovery-clip.ts'
import { SYSTEM_COLLECTIONS, type Collection, type CollectionMembership } from './search-filters.ts'

/** A clip that another user sent to this one, or put into a collection that both share. */
export interface SharedClip {
  id: string
  type: Exclude<ClipType, 'file'>
  content: string
  preview: string
  title: string
  hash: string
  sharedByUid: string
  sharedByEmail: string
  /** Epoch ms; 0 when not known. */
  sharedAt: number
  /** Null for the inbox. */
  collectionId: string | null
}

/** This user's place in a collection shared with other people. */
export interface SharedMembership {
  collectionId: string
  name: string
  role: 'owner' | 'member'
  ownerUid: string
  joinedAt: number
  memberCount: number
}

/** One of the people who share a collection. */
export interface SharedCollectionMember {
  uid: string
  email: string
  role: 'owner' | 'member'
  addedAt?: number
}

export interface SharePerson {
  uid: string
  email: string
  displayName?: string
  lastSharedAt: number
}

/** The inbox of clips that others sent. */
export const SHARED_WITH_ME_ID = SYSTEM_COLLECTIONS.SHARED_WITH_ME
export const SHARED_COLLECTION_ID_PREFIX = 'sc-'
/** Opens people sharing to every account. */
export const PEOPLE_SHARE_PUBLIC: boolean = false

export function isPeopleShareEnabled(isAdmin: boolean): boolean {
  return isAdmin || PEOPLE_SHARE_PUBLIC
}

/** Why a clip can never go to a person or into a shared collection; null for one that can. */
export function refusalToShare({ type, metadata }: Pick<ClipboardItem, 'type' | 'metadata'>): string | null {
  if (metadata.sensitive === true || isRecoveryCodeClip(metadata)) return "Sensitive clips can't be shared."
  return type === 'file' ? "Files can't be shared this way. Copy a share link for the file instead." : null
}

export function isSharedAlbumId(id: string): boolean {
  return id.startsWith(SHARED_COLLECTION_ID_PREFIX)
}

export function isSharedCollectionId(id: string): boolean {
  return id === SHARED_WITH_ME_ID || isSharedAlbumId(id)
}

/** The collections that remain while people sharing is off. */
export function filterPeopleShareCollections<Listed extends Pick<Collection, 'id' | 'kind'>>(
  collections: readonly Listed[],
): Listed[] {
  return collections.filter(({ id, kind }) => kind !== 'shared' && !isSharedCollectionId(id))
}

export function sharedClipToClipboardItem(clip: SharedClip): ClipboardItem {
  const { id, type, content, preview, title, sharedByUid, sharedByEmail, sharedAt } = clip
  return {
    id,
    type,
    content,
    preview,
    title,
    metadata: { shared: true, sharedByUid, sharedByEmail },
    isFavorite: false,
    isPinned: false,
    copyCount: 1,
    sourceApp: sharedByEmail || 'Shared',
    createdAt: sharedAt,
    updatedAt: sharedAt,
    hash: clip.hash || id,
    collectionIds: [clip.collectionId ?? SHARED_WITH_ME_ID],
  }
}

export function membershipToCollection(membership: SharedMembership, itemCount = 0): Collection {
  const { collectionId, name, role, ownerUid, joinedAt, memberCount } = membership
  return {
    id: collectionId,
    name,
    sortOrder: joinedAt,
    isSystem: false,
    kind: 'shared',
    rules: null,
    enabled: true,
    createdAt: joinedAt,
    itemCount,
    memberCount,
    shareRole: role,
    ownerUid,
  }
}

export function isSharedClipItem(item: Pick<ClipboardItem, 'metadata'>): boolean {
  return item.metadata.shared === true
}

export function filterSharedClips(clips: readonly SharedClip[], query: string): SharedClip[] {
  const words = query.trim().toLowerCase()
  if (!words) return [...clips]
  return clips.filter(({ type, title, preview, content, sharedByEmail }) =>
    [title, preview, type === 'image' ? '' : content, sharedByEmail].some((text) => text.toLowerCase().includes(words)),
  )
}

/** Whom this user may want to share with: the people of late, or those that the query names. */
export function recentPeopleForPicker(people: readonly SharePerson[], query: string, limit = 8): SharePerson[] {
  const words = query.trim().toLowerCase()
  return people
    .filter(({ email, displayName = '' }) => [email, displayName].some((name) => name.toLowerCase().includes(words)))
    .sort((a, b) => b.lastSharedAt - a.lastSharedAt)
    .slice(0, limit)
}

/** The sentence for the user in a sharing function's failure, without the client library's codes before it. */
export function shareCallableErrorMessage(error: unknown, fallback = 'Share failed'): string {
  const message = typeof error === 'object' && error !== null && 'message' in error ? error.message : undefined
  if (typeof message !== 'string') return fallback
  const sentence = message.replace(/^FirebaseError:\s*/i, '').replace(/^functions\/[\w-]+\s*/i, '')
  return sentence.trim() || fallback
}

/** A clip type from another device; what this version does not know is shown as a file. */
export function clipType(value: unknown): ClipType {
  return CLIP_TYPES.find((type) => type === value) ?? 'file'
}

export function displayTitle(membership: Pick<CollectionMembership, 'title' | 'type'>): string {
  return membership.title?.trim() || (clipType(membership.type) === 'file' ? 'Incoming file' : 'Incoming clip')
}

/** A clip that another device put into a collection and that has not arrived yet, as the library lists its rows. */
type GhostCloudRow = Omit<ClipboardItem, 'collectionIds'> & { deviceId: string; deviceName: string }

/** The membership that a ghost row stands for; null for the id of a clip. */
export function memberOfGhost(id: string): Pick<CollectionMembership, 'collectionId' | 'hash'> | null {
  const [, collectionId, hash] = /^ghost:([^:]+):(.+)$/.exec(id) ?? []
  return collectionId && hash ? { collectionId, hash } : null
}

export function ghostCloudRowFromMembership(membership: CollectionMembership, now = Date.now()): GhostCloudRow {
  const deviceName = membership.deviceName?.trim() || 'another device'
  const total = firstSize(membership.transferTotal, membership.sizeBytes)
  return {
    id: `ghost:${membership.collectionId}:${membership.hash}`,
    type: clipType(membership.type),
    content: '',
    preview: membership.preview?.trim() || `Coming from ${deviceName}`,
    title: displayTitle(membership),
    metadata: {
      ghost: true,
      transferPending: true,
      syncedFrom: deviceName,
      deviceName,
      ...(total && { totalSize: total }),
      fileTransfers: [
        {
          state: 'uploading',
          loaded: byteCount(membership.transferLoaded) ?? 0,
          ...(total && { total }),
          updatedAt: now,
        },
      ],
    },
    isFavorite: false,
    isPinned: false,
    copyCount: 1,
    sourceApp: null,
    hash: membership.hash,
    deviceId: membership.deviceId || 'remote',
    deviceName,
    createdAt: now,
    updatedAt: now,
  }
}

export function ghostClipboardItemFromMembership(membership: CollectionMembership, now = Date.now()): ClipboardItem {
  const { deviceId: _id, deviceName: _name, ...row } = ghostCloudRowFromMembership(membership, now)
  return { ...row, collectionIds: [membership.collectionId] }
}
