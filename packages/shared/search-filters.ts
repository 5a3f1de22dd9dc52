import type { ClipKind, ClipType, EntityKind } from './clip.ts'
import type { PlatformId } from './platform-id.ts'

/** What the shelf asks the library for. */
export interface SearchFilters {
  /** As typed; blank lists the newest clips. */
  query: string
  /** "all" or none for the whole library, else the id of a collection. */
  collectionId?: string
  type?: ClipType
  favoritesOnly?: boolean
  deviceId?: string
  /** An empty list sets no condition. */
  devicePlatforms?: string[]
  kind?: ClipKind
}

/** Ids of the collections that every library has, the same on every device. */
export const SYSTEM_COLLECTIONS = {
  ALL: 'all',
  FAVORITES: 'favorites',
  PINNED: 'pinned',
  SHARED_WITH_ME: 'shared-with-me',
  PHOTOS: 'photos',
  VIDEOS: 'videos',
  CODE: 'code',
  LINKS: 'links',
  FILES: 'files',
  RICHTEXT: 'richtext',
  DESIGN: 'design',
  COLORS: 'colors',
} as const

/** "shared" collections belong to people sharing and are not stored in the library. */
export type CollectionKind = 'system' | 'smart' | 'manual' | 'shared'

/** Which clips a smart collection holds: every part that is present must match, one entry of a list is enough. */
export interface SmartCollectionRule {
  videoFiles?: boolean
  /** Clips of one of `types` (images when there are none) and files that hold images; `videoFiles` wins over it. */
  imageFiles?: boolean
  /** Read alone only without `videoFiles` and `imageFiles`. */
  types?: ClipType[]
  /** Parts of application names, in any letter case. */
  sourceApps?: string[]
  entityKinds?: EntityKind[]
}

export interface Collection {
  id: string
  name: string
  sortOrder: number
  /** System and built-in collections can be hidden, but neither renamed nor deleted. */
  isSystem: boolean
  kind: CollectionKind
  rules: SmartCollectionRule | null
  /** Shown as a tab of the shelf. */
  enabled: boolean
  createdAt: number
  itemCount?: number
  memberCount?: number
  shareRole?: 'owner' | 'member'
  ownerUid?: string
}

/**
 * One clip's place in a manual collection. It follows the content hash, so it survives a clip's removal and return,
 * and it can arrive from another device before the clip does: the display fields then stand in for the clip.
 */
export interface CollectionMembership {
  collectionId: string
  hash: string
  sortOrder: number
  title?: string | null
  preview?: string | null
  type?: ClipType | null
  deviceId?: string | null
  deviceName?: string | null
  sizeBytes?: number | null
  transferLoaded?: number | null
  transferTotal?: number | null
}

/** A saved text that typing its trigger expands. */
export interface Snippet {
  id: string
  trigger: string
  body: string
  name?: string
  createdAt: number
  updatedAt: number
}

/** A clip in the bin, as its list shows it. */
export interface RecentlyDeletedItem {
  id: string
  type: ClipType
  title: string
  preview: string
  deletedAt: number
  sensitive: boolean
  hash: string
}

export interface DeviceFacet {
  deviceId: string
  deviceName: string
  platform: PlatformId | (string & {})
  count: number
  lastUsedAt: number
}

export interface SourceAppFacet {
  appName: string
  appIcon: string | null
  bundleId: string | null
  appPath: string | null
  count: number
  lastUsedAt: number
}

export interface WebsiteFacet {
  /** Host name without "www.". */
  domain: string
  count: number
  lastUsedAt: number
}

export interface ImageCaptionStats {
  total: number
  captioned: number
  pending: number
  failed: number
}

/** How long the history is kept: clips past `maxDays` go, except the newest `maxCount`. */
export interface RetentionPolicy {
  /** 0 keeps every clip whatever its age. */
  maxDays: number
  /** 0 keeps no such floor. */
  maxCount: number
}
