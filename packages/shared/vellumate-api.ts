import type { AppSettings } from './app-settings.ts'
import type { ClipboardItem, ClipboardListItem } from './clip.ts'
import type {
  Collection,
  DeviceFacet,
  RecentlyDeletedItem,
  RetentionPolicy,
  SearchFilters,
  SmartCollectionRule,
  Snippet,
  SourceAppFacet,
  WebsiteFacet,
} from './search-filters.ts'
import type { SharedCollectionMember, SharePerson } from './cloud-clips.ts'
import type {
  ClearHistoryResult,
  E2eeStatus,
  FileProgress,
  QrLinkState,
  ShareLink,
  ShareLinkIpcResult,
  SyncSkip,
  SyncState,
} from './sync-records.ts'

/** The answer of an operation that can fail for a reason the user should read. */
export type IpcResult<Fields = unknown> = ({ ok: true } & Fields) | { ok: false; error: string }

/** Ends one subscription; calling it again does nothing. */
export type Unsubscribe = () => void

export type WindowKind = 'overlay' | 'settings'
export type WindowMaterial = 'vibrancy' | 'mica' | 'none'

export type ClipMenuActionName =
  | 'paste'
  | 'copy'
  | 'preview'
  | 'keep'
  | 'share'
  | 'copyPlain'
  | 'togglePin'
  | 'toggleFavorite'
  | 'toggleSensitive'
  | 'duplicate'
  | 'downloadFile'
  | 'open'
  | 'delete'
  | 'shareLink'
  | 'format'
  | 'ai'
  | 'addToCollection'

/** What the user picked in a clip's context menu, for the page to carry out. */
export interface ClipMenuAction {
  action: ClipMenuActionName
  /** The clips that the menu acts on. */
  ids: string[]
  /** The clip that was right-clicked. */
  id: string
  arg?: string
}

export type FormatAction = 'match' | 'clean' | 'plain'

export interface PasteQueueState {
  ids: string[]
  /** Counts from 1; 0 for an empty queue. */
  position: number
  total: number
  canUndo: boolean
}

export interface UpdateState {
  latestVersion: string | null
  currentVersion: string
  updateAvailable: boolean
  downloadUrl: string | null
  notes: string | null
  checkedAt: number | null
  /** The last check got no answer. */
  checkFailed: boolean
  downloaded: boolean
  downloading: boolean
  /** The last attempt failed; the next check tries again. */
  downloadFailed: boolean
  /** Whole percent; null when the size is not known. */
  downloadProgress: number | null
  /** A newer version whose installer was not signed by us. */
  refusedVersion: string | null
  canBackgroundUpdate: boolean
  platformLabel: string
}

export type PreviewRequest =
  { kind: 'onboarding'; track: 'first' | 'sync'; stepId?: string } | { kind: 'update'; mode: string }

export interface CaptionProgress {
  state: 'running' | 'idle'
  remaining: number
  total: number
  done: number
  pausedUntil: number
  lastError: string | null
}

/** The two settings that send new clips to the cloud's AI. */
export type AiSwitch = 'aiEnabled' | 'aiImageCaptions'

export interface LastAiError {
  action: string
  message: string
  at: number
}

export interface ClipDownloadProgress {
  id: string
  loaded: number
  total: number
  done?: boolean
  clear?: boolean
}

export interface SearchRefinement {
  requestId: number
  items: ClipboardListItem[]
}

export interface LaunchConfig {
  waitlistMode: boolean
  mobileWaitlistMode: boolean
  affiliatesEnabled: boolean
}

export interface FeedbackPost {
  title: string
  body: string
  tags: string[]
}

export interface FeedbackCapture {
  category: string
  description: string
  whyItMatters: string
  url: string
  screen: string
  userAgent: string
}

export interface RendererErrorPayload {
  message: string
  stack?: string
  source?: string
  fatal?: boolean
}

export interface BreadcrumbPayload {
  category: string
  action: string
  detail?: string
}

/** What a new user told of themselves; the wizard's choices define the ids. */
export interface OnboardingAnswers {
  name?: string
  /** In the order of picking, like `biggestPain`. */
  mostlyCopies?: string[]
  /** 3 stands for three or more. */
  deviceCount?: number
  biggestPain?: string[]
  frequency?: string
  team?: string
  painDetail?: string
  heardAbout?: { option: string; detail: string | null }
}

/** What plays a clip's video: a player's page, or an address of the clip media scheme. */
export interface ResolvedMedia {
  kind: 'youtube' | 'file'
  url: string
}

export interface AccountDeletionStatus {
  state: string
  scheduledFor: number | null
  requestedAt: number | null
}

type Listener<Payload> = (payload: Payload) => void
type Subscribe<Payload> = (listener: Listener<Payload>) => Unsubscribe
type SubscribeBare = (listener: () => void) => Unsubscribe
type Ask<Args extends unknown[], Answer> = (...args: Args) => Promise<Answer>
type Tell<Args extends unknown[]> = (...args: Args) => void

/** The bridge object's members by namespace; nested namespaces carry a dotted name. */
export interface BridgeNamespaces {
  settings: {
    get: Ask<[], AppSettings>
    update: Ask<[partial: Partial<AppSettings>], AppSettings>
    reset: Ask<[], AppSettings>
    retentionPreview: Ask<[policy: RetentionPolicy], number>
    accountRetention: Ask<[], RetentionPolicy | 'unknown' | null>
    openWindow: Ask<[target?: string], true>
    onChanged: Subscribe<AppSettings>
  }
  clipboard: {
    countActive: Ask<[], number>
    search: Ask<[filters: SearchFilters, limit?: number, offset?: number, requestId?: number], ClipboardListItem[]>
    prewarmSearch: Ask<[filters: SearchFilters], true>
    get: Ask<[id: string], ClipboardItem | null>
    resolveImage: Ask<[id: string], string | null>
    delete: Ask<[id: string], true>
    deleteMany: Ask<[ids: string[]], true>
    /** What `deleteMany` will be asked for unless the user takes it back: so it happens also when the program ends before. */
    planDelete: Ask<[ids: string[]], true>
    clearHistoryPreview: Ask<[], { count: number; localOnly: boolean; token: string }>
    clear: Ask<[token: string], ClearHistoryResult>
    keepCurrent: Ask<[], IpcResult>
    dedup: Ask<[], { ok: true; removed: number }>
    toggleFavorite: Ask<[id: string], ClipboardItem | null>
    togglePin: Ask<[id: string], ClipboardItem | null>
    toggleSensitive: Ask<[id: string], ClipboardItem | null>
    duplicate: Ask<[id: string], ClipboardItem | null>
    paste: Ask<[id: string], ClipboardItem | null>
    pastePlain: Ask<[id: string], ClipboardItem | null>
    copy: Ask<[id: string], ClipboardItem | null>
    copyPlain: Ask<[id: string], ClipboardItem | null>
    format: Ask<[id: string, action: FormatAction], IpcResult<{ text: string }>>
    pasteMany: Ask<
      [ids: string[], separator: string | undefined, paste: boolean],
      IpcResult<{ text: string; count: number }>
    >
    getCurrent: Ask<[], string | null>
    devices: Ask<[], DeviceFacet[]>
    sourceApps: Ask<[], SourceAppFacet[]>
    websiteFacets: Ask<[], WebsiteFacet[]>
    quickLook: Ask<[id: string], IpcResult>
    resolveMedia: Ask<[id: string, mode?: 'preview'], ResolvedMedia | null>
    openItem: Ask<[id: string], IpcResult>
    downloadFile: Ask<[id: string, options?: { skipConfirm?: boolean }], IpcResult<{ path: string }>>
    retryTransfer: Ask<[id: string], IpcResult>
    /** At the pointer, or at a place of the page. */
    showContextMenu: Ask<[id: string, selectedIds?: string[], place?: { x: number; y: number }], boolean>
    startDrag: Tell<[ids: string | string[]]>
    onMenuAction: Subscribe<ClipMenuAction>
    onPasteFailed: Subscribe<string>
    onNew: Subscribe<ClipboardListItem>
    onCurrent: Subscribe<string | null>
    onDeleted: Subscribe<string[]>
    onUpdated: Subscribe<ClipboardListItem>
    onCapturing: Subscribe<boolean>
    onProgress: Subscribe<ClipDownloadProgress>
    onRefresh: SubscribeBare
    onSearchRefined: Subscribe<SearchRefinement>
    /** An OS drag of clip files that this page started has ended. */
    onDragEnded: SubscribeBare
  }
  trash: {
    /** With a limit, `items` are the newest of `count`. */
    list: Ask<[limit?: number], { ok: boolean; items: RecentlyDeletedItem[]; count?: number; error?: string }>
    restore: Ask<[clipId: string], IpcResult>
    purge: Ask<[clipId: string], IpcResult>
    purgeAll: Ask<[], IpcResult<{ purged: string[]; cloudPurgedCount: number }>>
    restoreAll: Ask<[], IpcResult<{ restored: number; failed: number }>>
  }
  capture: {
    blockWebsite: Ask<[domain: string, clipId?: string], AppSettings>
  }
  source: {
    currentApp: Ask<[], { appName: string | null; appIcon: string | null }>
  }
  collections: {
    list: Ask<[], Collection[]>
    create: Ask<[name: string], Collection>
    createSmart: Ask<[name: string, rules: SmartCollectionRule], Collection>
    updateSmart: Ask<[id: string, name: string, rules: SmartCollectionRule], true>
    setEnabled: Ask<[id: string, enabled: boolean], true>
    rename: Ask<[id: string, name: string], true>
    delete: Ask<[id: string], true>
    /** Gone from the lists at once; truly deleted a little later, unless `undoDelete` is asked for. */
    deleteWithUndo: Ask<[id: string], true>
    undoDelete: Ask<[], true>
    reorder: Ask<[ids: string[]], true>
    addItem: Ask<[collectionId: string, itemId: string], boolean>
    removeItem: Ask<[collectionId: string, itemId: string], true>
    onUpdated: SubscribeBare
  }
  snippets: {
    list: Ask<[], Snippet[]>
    create: Ask<[trigger: string, body: string, name?: string], Snippet>
    update: Ask<[id: string, patch: { trigger?: string; body?: string; name?: string }], Snippet | null>
    delete: Ask<[id: string], boolean>
    expand: Ask<[trigger: string, paste: boolean], IpcResult<{ body: string; id: string }>>
    onUpdated: SubscribeBare
  }
  data: {
    export: Ask<[], string | null>
    import: Ask<[], number | null>
    backup: Ask<[], string | null>
    restore: Ask<[], false>
    stats: Ask<[], { totalItems: number; totalCollections: number }>
    openLogs: Ask<[], string>
  }
  ai: {
    /** Asks first, since clips leave the computer from then on. */
    turnOn: Ask<[what: AiSwitch], AppSettings>
    test: Ask<[], { ok: boolean; message: string }>
    lastError: Ask<[], LastAiError | null>
    searchModel: Ask<[], SearchModelState>
    action: Ask<[action: string, itemId: string, instruction?: string], IpcResult<{ text: string }>>
    ask: Ask<[prompt: string], IpcResult<{ text: string }>>
    captionAll: Ask<[], IpcResult<{ queued: number }>>
    captionStats: Ask<[], { ok: boolean; total: number; captioned: number; pending: number; failed?: number }>
    onLastError: Subscribe<LastAiError | null>
    onCaptionProgress: Subscribe<CaptionProgress>
  }
  overlay: {
    hide: Ask<[], true>
    getVisible: Ask<[], boolean>
    show: Ask<[], true>
    showSettings: Ask<[], true>
    showOnboarding: Ask<[], true>
    showAiPanel: Ask<[], true>
    restoreBounds: Ask<[], true>
    runPreview: Ask<[payload: PreviewRequest], boolean>
    onVisibility: Subscribe<boolean>
  }
  expansion: { available: Ask<[], boolean> }
  permissions: {
    status: Ask<[], { accessibility: boolean }>
    requestAccessibility: Ask<[], boolean>
  }
  startup: {
    set: Ask<[enabled: boolean], AppSettings>
    /** Has the system ask for the password of its keyring, where the library's key lies; returns how that is then. */
    unlock: Ask<[], 'open' | 'locked' | 'missing'>
  }
  shell: {
    openExternal: Ask<[url: string], void>
    showItemInFolder: Ask<[fullPath: string], boolean>
  }
  feedback: {
    create: Ask<[input: FeedbackPost], IpcResult<{ id: string }>>
    submitCapture: Ask<[input: FeedbackCapture], IpcResult<{ id: string }>>
  }
  diagnostics: {
    reportRendererError: Tell<[payload: RendererErrorPayload]>
    breadcrumb: Tell<[payload: BreadcrumbPayload]>
  }
  quickPaste: { syncVisibleOrder: Tell<[ids: string[]]> }
  queue: {
    get: Ask<[], PasteQueueState>
    add: Ask<[ids: string[]], PasteQueueState>
    remove: Ask<[id: string], PasteQueueState>
    clear: Ask<[], PasteQueueState>
    reorder: Ask<[ids: string[]], PasteQueueState>
    pasteNext: Ask<[], PasteQueueState>
    undo: Ask<[], PasteQueueState>
    onUpdated: Subscribe<PasteQueueState>
  }
  shortcuts: {
    /** False where the system lends no keys to programs, whichever they are. */
    areLent: Ask<[], boolean>
    try: Ask<[accelerator: string], boolean>
    tryQuickPastePrefix: Ask<[prefix: string], { ok: number; failed: string[] }>
    pause: Ask<[], true>
    resume: Ask<[], true>
  }
  updates: {
    state: Ask<[], UpdateState>
    check: Ask<[], UpdateState>
    download: Ask<[], UpdateState>
    onState: Subscribe<UpdateState>
    onJustUpdated: Subscribe<string>
  }
  launch: { getConfig: Ask<[], LaunchConfig> }
  affiliates: {
    getMine: Ask<[], IpcResult<{ enabled?: boolean; profile?: { code?: string } | null }>>
    recordSignup: Ask<[displayName?: string], IpcResult>
    share: Ask<[text: string], { ok: true }>
    copy: Ask<[text: string], { ok: true }>
  }
  onboarding: { save: Ask<[answers: Record<string, unknown>], { ok: true }> }
  app: {
    getPath: Ask<[name: string], string>
    /** False where the desktop has no place for a tray icon. */
    hasTray: Ask<[], boolean>
    onNavigate: Subscribe<string>
    onRunPreview: Subscribe<PreviewRequest>
  }
  sync: {
    getState: Ask<[], SyncState>
    signIn: Ask<[email: string, password: string], SyncState>
    signUp: Ask<[email: string, password: string], SyncState>
    /** Lets the user choose a Google account in the system's browser. */
    getGoogleTokens: Ask<[], { idToken: string; accessToken: string }>
    signInWithGoogle: Ask<[idToken: string, accessToken: string], SyncState>
    signInWithApple: Ask<[idToken: string, rawNonce: string], SyncState>
    signOut: Ask<[], SyncState>
    enable: Ask<[], SyncState>
    disable: Ask<[], SyncState>
    resync: Ask<[], SyncState>
    onState: Subscribe<SyncState>
    onFileProgress: Subscribe<FileProgress>
    onSyncSkip: Subscribe<SyncSkip>
  }
  e2ee: {
    status: Ask<[], E2eeStatus>
    exportKey: Ask<[], { key: string; keyId: string } | null>
    /** Lets the user choose a place for a file with the key; `saved` is false when they gave that up. */
    saveKey: Ask<[], IpcResult<{ saved: boolean }>>
    setup: Ask<[], IpcResult<{ recoveryCode: string }>>
    ackRecovery: Ask<[], { ok: true }>
    unlock: Ask<[recoveryCode: string], IpcResult>
    rotateRecovery: Ask<[], IpcResult<{ recoveryCode: string }>>
    disable: Ask<[], IpcResult>
    reviewDevice: Ask<[requestId: string], IpcResult>
    approveDevice: Ask<[requestId: string, displayedCode: string], IpcResult>
    denyDevice: Ask<[requestId: string], IpcResult>
    denyAllDevices: Ask<[], IpcResult>
    confirmHandoff: Ask<[accept: boolean], IpcResult>
    retryHandoff: Ask<[], { ok: true }>
    continueWithoutEncryption: Ask<[], IpcResult>
    startQrLink: Ask<[role: 'grant' | 'request'], IpcResult<{ url: string; expiresAt: number }>>
    approveQrLink: Ask<[], IpcResult>
    declineQrLink: Ask<[], IpcResult>
    cancelQrLink: Ask<[], IpcResult>
    getQrLinkState: Ask<[], QrLinkState>
    onQrLinkState: Subscribe<QrLinkState>
  }
  account: {
    deletionStatus: Ask<[], IpcResult<{ status: AccountDeletionStatus }>>
    requestDeletion: Ask<[], IpcResult<{ scheduledFor: number; requestedAt: number }>>
    cancelDeletion: Ask<[], IpcResult>
    changePassword: Ask<[currentPassword: string, newPassword: string], IpcResult>
    mobileSignInToken: Ask<[], IpcResult<{ token: string }>>
  }
  shareLinks: {
    create: Ask<[id: string, opts?: { expiryDays?: number }], ShareLinkIpcResult>
    list: Ask<
      [],
      { ok: true; links: ShareLink[]; active: number; maxActive: number } | { ok: false; reason: string; error: string }
    >
    revoke: Ask<[linkId: string], { ok: true } | { ok: false; reason: string; error: string }>
    onProgress: Subscribe<{ id: string; phase: 'encrypting' }>
  }
  share: {
    lookup: Ask<[email: string], { ok: boolean; user: SharePerson | null; error?: string }>
    people: Ask<[], SharePerson[]>
    members: Ask<[collectionId: string], SharedCollectionMember[]>
    sendToInbox: Ask<[recipientUid: string, itemId: string], IpcResult>
    toCollection: Ask<[collectionId: string, itemId: string], IpcResult>
    createCollection: Ask<[name: string], IpcResult<{ collection: Collection }>>
    addMember: Ask<[collectionId: string, email: string], IpcResult>
    removeMember: Ask<[collectionId: string, memberUid: string], IpcResult>
    keep: Ask<[id: string], ClipboardItem | null>
  }
  team: {
    create: Ask<[name: string], unknown>
    join: Ask<[code: string], unknown>
    list: Ask<[], unknown[]>
    members: Ask<[id: string], unknown[]>
    leave: Ask<[id: string], void>
    shareClip: Ask<[workspaceId: string, itemId: string], IpcResult>
    shareSnippet: Ask<[workspaceId: string, snippetId: string], IpcResult>
    deleteClip: Ask<[workspaceId: string, clipId: string], void>
    listen: Ask<[workspaceId: string], true>
    stopListen: Ask<[workspaceId: string], true>
    onClips: Subscribe<{ workspaceId: string; clips: unknown[] }>
    onSnippets: Subscribe<{ workspaceId: string; snippets: unknown[] }>
  }
  'team.board': {
    create: Ask<[workspaceId: string, name: string], unknown>
    delete: Ask<[workspaceId: string, boardId: string], void>
    addItem: Ask<[workspaceId: string, boardId: string, itemId: string, x: number, y: number], IpcResult>
    addText: Ask<[workspaceId: string, boardId: string, text: string, x: number, y: number], IpcResult>
    move: Ask<[workspaceId: string, boardId: string, itemId: string, x: number, y: number], void>
    removeItem: Ask<[workspaceId: string, boardId: string, itemId: string], void>
    listen: Ask<[workspaceId: string, boardId: string], true>
    stopListen: Ask<[boardId: string], true>
    setCursor: Ask<[workspaceId: string, boardId: string, x: number, y: number], void>
    removeCursor: Ask<[workspaceId: string, boardId: string], void>
    listenCursors: Ask<[workspaceId: string, boardId: string], true>
    stopCursors: Ask<[boardId: string], true>
    onItems: Subscribe<{ boardId: string; items: unknown[] }>
    onCursors: Subscribe<{ boardId: string; cursors: unknown[] }>
  }
  'team.boards': {
    listen: Ask<[workspaceId: string], true>
    stopListen: Ask<[workspaceId: string], true>
    onBoards: Subscribe<{ workspaceId: string; boards: unknown[] }>
  }
}

/**
 * Whether clips can be found by their meaning. The language model for it may have to be fetched by the user, be left out
 * of an installation, or only be taken in at the next start.
 */
export type SearchModelState = 'ready' | 'to-fetch' | 'left-out' | 'at-next-start'

/** What the core tells a page once, before it draws. */
export interface AppConstants {
  platform: string
  windowKind: WindowKind
  windowMaterial: WindowMaterial
  /** There is a cloud to have an account with. Without one, nothing that needs an account is shown. */
  hasAccounts: boolean
  hasGoogleSignIn: boolean
}

/** The pages' only road to the core, published to them as the global `vellumate`. */
export type VellumateAPI = Omit<BridgeNamespaces, 'app' | 'team' | 'team.board' | 'team.boards'> & {
  app: BridgeNamespaces['app'] & AppConstants
  team: BridgeNamespaces['team'] & {
    board: BridgeNamespaces['team.board']
    boards: BridgeNamespaces['team.boards']
  }
}
