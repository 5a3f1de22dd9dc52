import type { CapturedClip, ClipboardItem, ClipboardListItem } from '../../packages/shared/clip.ts'
import type { SharedCollectionMember, SharePerson } from '../../packages/shared/cloud-clips.ts'
import type { Collection, SearchFilters } from '../../packages/shared/search-filters.ts'

/** Clips that other people share with this user, as the rest of the program uses them. */
export interface ShareSync {
  /** Only some accounts share with people; nothing else of this service is used while they don't. */
  isEnabled(): boolean
  setOnChange(listener: () => void): void
  startIfNeeded(): boolean
  stop(): void
  search(filters: SearchFilters): ClipboardListItem[]
  getItem(id: string): ClipboardItem | null
  deleteItem(id: string): Promise<void>
  albumCollections(): Collection[]
  inboxCount(): number
  listPeople(): Promise<SharePerson[]>
  members(collectionId: string): Promise<SharedCollectionMember[]>
  shareToCollection(collectionId: string, clip: CapturedClip & { hash: string }): Promise<void>
}

/** Nobody to share with: what the program uses while no account is signed in. */
export const unsharedClips: ShareSync = {
  isEnabled: () => false,
  setOnChange() {},
  startIfNeeded: () => false,
  stop() {},
  search: () => [],
  getItem: () => null,
  deleteItem: async () => {},
  albumCollections: () => [],
  inboxCount: () => 0,
  listPeople: async () => [],
  members: async () => [],
  shareToCollection: () => Promise.reject(new Error('Sharing is not available yet.')),
}
