import type { PlatformId } from './platform-id.ts'

/** What the clipboard held, as the user would name it. */
export const CLIP_TYPES = ['text', 'url', 'code', 'html', 'richtext', 'image', 'file'] as const
export type ClipType = (typeof CLIP_TYPES)[number]

/** What the user has marked a clip as; each by itself. */
export const CLIP_FLAGS = ['isPinned', 'isFavorite'] as const
export type ClipFlag = (typeof CLIP_FLAGS)[number]
export type ClipFlags = Record<ClipFlag, boolean>

/** What the text of a clip is, found by looking at it. */
export type ClipKind = 'text' | 'url' | 'commit' | 'log' | 'json' | 'email' | 'receipt' | 'chat' | 'code' | 'markdown'

export interface Person {
  name?: string
  email?: string
}

/** The kind of a clip's text and, where the text says so, who wrote it to whom. */
export interface Provenance {
  kind: ClipKind
  sender?: Person
  recipient?: Person
  subject?: string
  channel?: string
  /** Local starts of the days that the text mentions, epoch ms. */
  mentionedDates?: number[]
}

export interface Entities {
  emails?: string[]
  phones?: string[]
  addresses?: string[]
}

export type EntityKind = 'address' | 'phone' | 'email' | 'color'

export interface DetectedColor {
  /** "#" and six lowercase hexadecimal digits. */
  hex: string
  format: 'hex' | 'rgb' | 'hsl'
  raw: string
}

export interface ImageExif {
  make?: string
  model?: string
  software?: string
  takenAt?: number
}

export interface SearchContextFacets {
  people?: string[]
  organizations?: string[]
  locations?: string[]
  dates?: string[]
  products?: string[]
  apps?: string[]
}

/** Facts beside a clip's text that a search can find it by. */
export interface SearchContext {
  version: number
  generatedAt: number
  source: 'heuristic' | 'cloud-ai'
  summary?: string
  topics?: string[]
  keywords?: string[]
  intent?: string
  language?: string
  facets?: SearchContextFacets
}

export type FileTransferState =
  'preparing' | 'uploading' | 'downloading' | 'ready' | 'available' | 'over-limit' | 'source-missing' | 'failed'

/** How far one file of a file clip has come, on disk or on its way to other devices. */
export interface FileTransfer {
  /** Missing while only another device knows the file. */
  assetId?: string
  name?: string
  state: FileTransferState
  loaded?: number
  total?: number
  error?: string
  updatedAt: number
}

/** A copy of a file or folder that the user copied, kept so that the clip outlives its source. */
export interface LocalAsset {
  id: string
  kind: 'file' | 'directory'
  originalName: string
  sourcePath: string
  snapshotPath: string
  logicalSize: number
  storedSize: number
  /** Of the snapshot file's bytes, lowercase hexadecimal. */
  sha256: string
  archiveFormat?: 'zip'
  /** The rights of the file or folder, as `chmod` takes them; missing in those of older versions. */
  mode?: number
  /** What of a folder this user may not read, in words. */
  leftOut?: string
  status: { state: 'ready'; loaded: number; total: number; updatedAt: number }
}

/** A copied file that could not leave its device. */
export interface FileLeftBehind {
  name: string
  reason: string
}

export interface FileInfo {
  name?: string
  kind?: 'file' | 'directory'
  ext?: string
  size?: number
}

/**
 * What is known of a clip beside its content: one JSON object that travels with it.
 * Every key may be missing, and stored records may hold a wrong type: readers test before they use one.
 */
export interface ItemMetadata {
  url?: string
  html?: string
  plainText?: string
  lines?: number
  length?: number
  clipboardFormats?: string[]
  paths?: string[]
  count?: number
  isImageFiles?: boolean
  imageCount?: number
  folderCount?: number
  sourceLocation?: string
  companionPlainText?: string
  companionHtml?: string
  fileInfos?: FileInfo[]
  files?: { originalName?: string; name?: string; size?: number; [key: string]: unknown }[]
  totalSize?: number
  mediaDuration?: number
  mediaTitle?: string
  mediaArtist?: string
  thumbnail?: string
  /** The system's icon of a file, as a data URL. */
  fileIcon?: string
  width?: number
  height?: number
  size?: number
  dupKey?: string
  svg?: boolean
  fromText?: boolean
  /** With `fromText`: the text was base64 alone, without the beginning of a data URL. */
  fromBase64?: boolean
  imageExif?: ImageExif
  pendingImageSrcs?: string[]
  pendingImageError?: boolean
  autoCaptured?: boolean
  captureKind?: 'screen-recording'
  /** An image clip whose bytes are still being prepared. */
  capturePending?: boolean
  fileTransfers?: FileTransfer[]
  localAssets?: LocalAsset[]
  leftBehind?: FileLeftBehind[]

  deviceId?: string
  deviceName?: string
  devicePlatform?: PlatformId | (string & {})
  syncedFrom?: string
  sourceApp?: string
  sourceAppPath?: string | null
  sourceBundleId?: string
  sourceAppIcon?: string
  sourceUrl?: string
  sourceWindowTitle?: string
  pageTitle?: string
  /** When this content was last really copied, epoch ms. */
  contentEventAt?: number

  provenance?: Provenance
  entities?: Entities
  color?: DetectedColor
  entityKinds?: EntityKind[]
  sensitive?: boolean
  searchContext?: SearchContext
  searchContextError?: string
  searchContextAttempts?: number

  imagePath?: string
  storagePath?: string | null
  storageEncrypted?: boolean
  /** Hashes of a picture's small and full size as they went up together. */
  storageHashes?: [small: string, full: string]
  storageSkipped?: boolean
  thumbnailError?: boolean
  caption?: string
  captionTags?: string[]
  captioned?: boolean
  captionError?: string | null
  captionAttempts?: number | null
  ocrText?: string
  imageCaption?: string

  handoffEventId?: string
  handoffSeq?: number
  shared?: boolean
  sharedByUid?: string
  sharedByEmail?: string
  ghost?: boolean
  transferPending?: boolean
  transferLoaded?: number
  transferTotal?: number
  vellumateRecoveryCode?: boolean

  /** Keys of newer versions and of other devices stay as they are. */
  [key: string]: unknown
}

/** One clip of the library, whole. */
export interface ClipboardItem {
  id: string
  type: ClipType
  /** Empty for an image kept as a file until it is read back. */
  content: string
  preview: string
  title: string
  metadata: ItemMetadata
  isFavorite: boolean
  isPinned: boolean
  copyCount: number
  sourceApp: string | null
  /** First capture, epoch ms. */
  createdAt: number
  /** Place in the timeline, epoch ms. */
  updatedAt: number
  hash: string
  collectionIds: string[]
}

/** A clip as lists show it: its content is left empty where a card has no use for it. */
export type ClipboardListItem = ClipboardItem

/** A clip as the tray menu shows it: without content and collections. */
export type ClipboardLightItem = ClipboardItem

/** What reading the clipboard gives, and what the library stores. */
export interface CapturedClip {
  type: ClipType
  content: string
  preview: string
  title: string
  metadata: ItemMetadata
  /** Identity of the bytes beneath an image; it goes before the hash of the content. */
  rawHash?: string
}
