import type { ClipboardItem, ItemMetadata } from '../../packages/shared/clip.ts'
import {
  filterSharedClips,
  isPeopleShareEnabled,
  isSharedAlbumId,
  membershipToCollection,
  SHARED_WITH_ME_ID,
  shareCallableErrorMessage,
  sharedClipToClipboardItem,
  type SharedClip,
  type SharedCollectionMember,
  type SharedMembership,
  type SharePerson,
} from '../../packages/shared/cloud-clips.ts'
import type { Collection, SearchFilters } from '../../packages/shared/search-filters.ts'
import { toPlainText } from '../capture/clipboard/html-text.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { CloudDocument, Unsubscribe } from '../cloud/cloud.ts'
import type { SyncEngine } from '../sync/sync-engine.ts'
import { shareItemPayload } from './share-item.ts'
import { createSharedPictures } from './shared-pictures.ts'
import { asClip, asMember, asMembership, asPerson } from './shared-records.ts'

/** What is held of one shared collection. */
interface Album {
  clips: SharedClip[]
  members: SharedCollectionMember[]
  stop: Unsubscribe[]
}

interface ShareSyncDeps {
  syncEngine: Pick<SyncEngine, 'getFirestoreContext' | 'getState'>
  library: Pick<ClipboardDatabase, 'resolveImageContent' | 'getHashForId'>
}

const present = <Value>(value: Value | null): value is Value => value !== null
const newestFirst = (a: SharedClip, b: SharedClip) => b.sharedAt - a.sharedAt

export type ShareSync = ReturnType<typeof createShareSync>

/**
 * Clips that people share with each other: the inbox of this account and the collections that it has in common with
 * others. All of it is listened to, and changed only through functions of the backend.
 */
export function createShareSync({ syncEngine, library }: ShareSyncDeps) {
  let userId: string | null = null
  let stopAccount: Unsubscribe[] = []
  let inbox: SharedClip[] = []
  let people: SharePerson[] = []
  let memberships: SharedMembership[] = []
  const albums = new Map<string, Album>()
  let onChange = () => {}
  const pictures = createSharedPictures(() => onChange())
  const toDelete = new Set<string>()

  /** Senders keep theirs to themselves; what is needed to show and paste the clip is found anew. */
  function metadataOf(clip: SharedClip): ItemMetadata {
    if (clip.type === 'image') return pictures.thumbnailOf(clip.content)
    return clip.type === 'html' ? { plainText: toPlainText(clip) } : {}
  }

  function asItem(clip: SharedClip): ClipboardItem {
    const item = sharedClipToClipboardItem(clip)
    return { ...item, metadata: { ...item.metadata, ...metadataOf(clip) } }
  }

  const isEnabled = () => isPeopleShareEnabled(syncEngine.getState().isAdmin)

  /** Senders choose the ids. One that bears the id of an own clip is left out: deleting either would meet the other. */
  const readClips = (documents: readonly CloudDocument[], album?: string): SharedClip[] =>
    documents
      .map((document) => asClip(document, album))
      .filter(present)
      .filter(({ id }) => library.getHashForId(id) === null)
      .sort(newestFirst)

  function watch(collection: string, what: string, changed: (documents: CloudDocument[]) => void): Unsubscribe {
    const { cloud } = syncEngine.getFirestoreContext()!
    return cloud.documents.watchQuery(
      { collection },
      ({ documents }) => {
        changed(documents)
        deleteSeen()
        onChange()
      },
      (error) => console.warn(`[share] ${what} listen`, error.message),
    )
  }

  function openAlbum(id: string): Album {
    const album: Album = { clips: [], members: [], stop: [] }
    album.stop = [
      watch(`shared_collections/${id}/items`, 'album items', (documents) => {
        album.clips = readClips(documents, id)
      }),
      watch(`shared_collections/${id}/members`, 'album members', (documents) => {
        album.members = documents.map(asMember).sort((a, b) => (a.addedAt ?? 0) - (b.addedAt ?? 0))
      }),
    ]
    return album
  }

  function followMemberships(): void {
    const ids = new Set(memberships.map(({ collectionId }) => collectionId))
    for (const [id, { stop }] of albums) {
      if (ids.has(id)) continue
      for (const end of stop) end()
      albums.delete(id)
    }
    // An id is a part of a path: one that holds a slash would lead elsewhere.
    for (const id of ids) if (!albums.has(id) && !id.includes('/')) albums.set(id, openAlbum(id))
  }

  function stop(): void {
    for (const end of [...stopAccount, ...[...albums.values()].flatMap((album) => album.stop)]) end()
    stopAccount = []
    albums.clear()
    pictures.clear()
    userId = null
    inbox = []
    people = []
    memberships = []
  }

  /** Listens for the signed-in account; false when nobody can share now. */
  function startIfNeeded(enabled = isEnabled()): boolean {
    const account = enabled ? syncEngine.getFirestoreContext() : null
    if (!account) {
      stop()
      return false
    }
    if (userId === account.user.uid) return true
    stop()
    userId = account.user.uid
    const own = `users/${userId}`
    stopAccount = [
      watch(`${own}/inbox`, 'inbox', (documents) => {
        inbox = readClips(documents)
      }),
      watch(`${own}/share_people`, 'people', (documents) => {
        people = documents
          .map(asPerson)
          .filter(present)
          .sort((a, b) => b.lastSharedAt - a.lastSharedAt)
      }),
      watch(`${own}/shared_memberships`, 'memberships', (documents) => {
        memberships = documents.map(asMembership).sort((a, b) => a.joinedAt - b.joinedAt)
        followMemberships()
      }),
    ]
    return true
  }

  async function call<Answer>(name: string, data: unknown): Promise<Answer> {
    const account = syncEngine.getFirestoreContext()
    if (!account) throw new Error('Sign in to share with people.')
    try {
      return await account.cloud.call<Answer>(name, data)
    } catch (error) {
      throw new Error(shareCallableErrorMessage(error), { cause: error })
    }
  }

  /** A clip and the collection that it was found in; null stands for the inbox. */
  function find(id: string): { clip: SharedClip; album: string | null } | null {
    const received = inbox.find((clip) => clip.id === id)
    if (received) return { clip: received, album: null }
    for (const [album, { clips }] of albums) {
      const clip = clips.find((one) => one.id === id)
      if (clip) return { clip, album }
    }
    return null
  }

  /** Deletes a clip where it was found: what came by the inbox stays in the collection of all. */
  async function deleteItem(id: string): Promise<void> {
    const found = find(id)
    if (!found) return
    const { album, clip } = found
    if (album) await call('deleteSharedCollectionItem', { collectionId: album, itemId: clip.id })
    else await call('deleteInboxItem', { itemId: clip.id })
  }

  function deleteSeen(): void {
    for (const id of [...toDelete].filter(find)) {
      toDelete.delete(id)
      deleteItem(id).catch((error: Error) => console.warn('[share] a deleted clip stays:', error.message))
    }
  }

  return {
    isEnabled,
    /** Called after everything that others changed. */
    setOnChange(listener: () => void) {
      onChange = listener
    },
    startIfNeeded,
    stop,
    inboxCount: () => inbox.length,
    listPeople: () => people,
    members: (collectionId: string) => albums.get(collectionId)?.members ?? [],
    albumCollections: (): Collection[] =>
      memberships.map((one) => membershipToCollection(one, albums.get(one.collectionId)?.clips.length)),
    findClip: (id: string): SharedClip | null => find(id)?.clip ?? null,
    getItem(id: string): ClipboardItem | null {
      const found = find(id)
      return found && asItem(found.clip)
    },
    search({ collectionId = '', query }: Pick<SearchFilters, 'collectionId' | 'query'>): ClipboardItem[] {
      const isInbox = collectionId === SHARED_WITH_ME_ID
      const clips = isInbox ? inbox : isSharedAlbumId(collectionId) ? (albums.get(collectionId)?.clips ?? []) : []
      const items = filterSharedClips(clips, query).map(asItem)
      return isInbox ? items.map((item) => ({ ...item, collectionIds: [SHARED_WITH_ME_ID] })) : items
    },

    lookup: (email: string) => call<{ user?: SharePerson | null }>('lookupShareUser', { email }),
    createCollection: (name: string) => call<{ collection: Collection }>('createSharedCollection', { name }),
    addMember: (collectionId: string, email: string) => call('addSharedMember', { collectionId, email }),
    removeMember: (collectionId: string, memberUid: string) => call('removeSharedMember', { collectionId, memberUid }),
    sendToInbox: async (recipientUid: string, clip: ClipboardItem) =>
      call('sendToInbox', { recipientUid, item: shareItemPayload(library, clip) }),
    shareToCollection: async (collectionId: string, clip: ClipboardItem) =>
      call('shareToCollection', { collectionId, item: shareItemPayload(library, clip) }),
    deleteItem,
    /** For clips that were deleted right before the program ended: what others share comes a while after the start. */
    deleteOnceSeen(ids: readonly string[]) {
      for (const id of ids) toDelete.add(id)
    },
  }
}
