import type { BridgeNamespaces } from './vellumate-api.ts'

/** How a member of the bridge object reaches the core: it asks and gets an answer, tells without one, or hears events. */
export type MemberKind = 'ask' | 'tell' | 'hear'

export interface BridgeMember {
  kind: MemberKind
  channel: string
}

const ask = <Channel extends string>(channel: Channel) => ({ kind: 'ask', channel }) as const
const tell = <Channel extends string>(channel: Channel) => ({ kind: 'tell', channel }) as const
const hear = <Channel extends string>(channel: Channel) => ({ kind: 'hear', channel }) as const

/** Every member of the bridge object with its channel: the page side is built from this table, the core side is typed by it. */
export const BRIDGE_MEMBERS = {
  settings: {
    get: ask('settings:get'),
    update: ask('settings:update'),
    reset: ask('settings:reset'),
    retentionPreview: ask('history:retentionPreview'),
    accountRetention: ask('history:accountRetention'),
    openWindow: ask('settings:openWindow'),
    onChanged: hear('settings:changed'),
  },
  clipboard: {
    countActive: ask('clipboard:countActive'),
    search: ask('clipboard:search'),
    prewarmSearch: ask('clipboard:prewarmSearch'),
    get: ask('clipboard:get'),
    resolveImage: ask('clipboard:resolveImage'),
    delete: ask('clipboard:delete'),
    deleteMany: ask('clipboard:deleteMany'),
    planDelete: ask('clipboard:planDelete'),
    clearHistoryPreview: ask('clipboard:clearHistoryPreview'),
    clear: ask('clipboard:clear'),
    keepCurrent: ask('clipboard:keepCurrent'),
    dedup: ask('clipboard:dedup'),
    toggleFavorite: ask('clipboard:toggleFavorite'),
    togglePin: ask('clipboard:togglePin'),
    toggleSensitive: ask('clipboard:toggleSensitive'),
    duplicate: ask('clipboard:duplicate'),
    paste: ask('clipboard:paste'),
    pastePlain: ask('clipboard:pastePlain'),
    copy: ask('clipboard:copy'),
    copyPlain: ask('clipboard:copyPlain'),
    format: ask('clipboard:format'),
    pasteMany: ask('clipboard:pasteMany'),
    getCurrent: ask('clipboard:getCurrent'),
    devices: ask('clipboard:devices'),
    sourceApps: ask('clipboard:sourceApps'),
    websiteFacets: ask('clipboard:websiteFacets'),
    quickLook: ask('clipboard:quickLook'),
    resolveMedia: ask('clipboard:resolveMedia'),
    openItem: ask('clipboard:openItem'),
    downloadFile: ask('clipboard:downloadFile'),
    retryTransfer: ask('clipboard:retryTransfer'),
    showContextMenu: ask('clipboard:contextMenu'),
    startDrag: tell('clipboard:dragStart'),
    onMenuAction: hear('clipboard:menuAction'),
    onPasteFailed: hear('paste:failed'),
    onNew: hear('clipboard:new'),
    onCurrent: hear('clipboard:current'),
    onDeleted: hear('clipboard:deleted'),
    onUpdated: hear('clipboard:updated'),
    onCapturing: hear('clipboard:capturing'),
    onProgress: hear('clipboard:progress'),
    onRefresh: hear('clipboard:refresh'),
    onSearchRefined: hear('clipboard:searchRefined'),
    onDragEnded: hear('clipboard:dragEnded'),
  },
  trash: {
    list: ask('trash:list'),
    restore: ask('trash:restore'),
    purge: ask('trash:purge'),
    purgeAll: ask('trash:purgeAll'),
    restoreAll: ask('trash:restoreAll'),
  },
  capture: {
    blockWebsite: ask('capture:blockWebsite'),
  },
  source: {
    currentApp: ask('source:currentApp'),
  },
  collections: {
    list: ask('collections:list'),
    create: ask('collections:create'),
    createSmart: ask('collections:createSmart'),
    updateSmart: ask('collections:updateSmart'),
    setEnabled: ask('collections:setEnabled'),
    rename: ask('collections:rename'),
    delete: ask('collections:delete'),
    deleteWithUndo: ask('collections:deleteWithUndo'),
    undoDelete: ask('collections:undoDelete'),
    reorder: ask('collections:reorder'),
    addItem: ask('collections:addItem'),
    removeItem: ask('collections:removeItem'),
    onUpdated: hear('collections:updated'),
  },
  snippets: {
    list: ask('snippets:list'),
    create: ask('snippets:create'),
    update: ask('snippets:update'),
    delete: ask('snippets:delete'),
    expand: ask('snippets:expand'),
    onUpdated: hear('snippets:updated'),
  },
  data: {
    export: ask('data:export'),
    import: ask('data:import'),
    backup: ask('data:backup'),
    restore: ask('data:restore'),
    stats: ask('data:stats'),
    openLogs: ask('data:openLogs'),
  },
  ai: {
    test: ask('ai:test'),
    lastError: ask('ai:lastError'),
    searchModel: ask('ai:searchModel'),
    action: ask('ai:action'),
    ask: ask('ai:ask'),
    turnOn: ask('ai:turnOn'),
    captionAll: ask('ai:captionAll'),
    captionStats: ask('ai:captionStats'),
    onLastError: hear('ai:lastError'),
    onCaptionProgress: hear('ai:captionProgress'),
  },
  overlay: {
    hide: ask('overlay:hide'),
    getVisible: ask('overlay:getVisible'),
    show: ask('overlay:show'),
    showSettings: ask('overlay:showSettings'),
    showOnboarding: ask('overlay:showOnboarding'),
    showAiPanel: ask('overlay:showAiPanel'),
    restoreBounds: ask('overlay:restoreBounds'),
    runPreview: ask('overlay:runPreview'),
    onVisibility: hear('overlay:visibility'),
  },
  expansion: {
    available: ask('expansion:available'),
  },
  permissions: {
    status: ask('permissions:status'),
    requestAccessibility: ask('permissions:requestAccessibility'),
  },
  startup: {
    set: ask('startup:set'),
    unlock: ask('startup:unlock'),
  },
  shell: {
    openExternal: ask('shell:openExternal'),
    showItemInFolder: ask('shell:showItemInFolder'),
  },
  feedback: {
    create: ask('feedback:create'),
    submitCapture: ask('feedback:submitCapture'),
  },
  diagnostics: {
    reportRendererError: tell('diagnostics:rendererError'),
    breadcrumb: tell('diagnostics:breadcrumb'),
  },
  quickPaste: {
    syncVisibleOrder: tell('quickPaste:syncVisibleOrder'),
  },
  queue: {
    get: ask('queue:get'),
    add: ask('queue:add'),
    remove: ask('queue:remove'),
    clear: ask('queue:clear'),
    reorder: ask('queue:reorder'),
    pasteNext: ask('queue:pasteNext'),
    undo: ask('queue:undo'),
    onUpdated: hear('queue:updated'),
  },
  shortcuts: {
    areLent: ask('shortcuts:areLent'),
    try: ask('shortcuts:try'),
    tryQuickPastePrefix: ask('shortcuts:tryQuickPastePrefix'),
    pause: ask('shortcuts:pause'),
    resume: ask('shortcuts:resume'),
  },
  updates: {
    state: ask('updates:state'),
    check: ask('updates:check'),
    download: ask('updates:download'),
    onState: hear('update:state'),
    onJustUpdated: hear('update:justUpdated'),
  },
  launch: {
    getConfig: ask('launch:getConfig'),
  },
  affiliates: {
    getMine: ask('affiliates:getMine'),
    recordSignup: ask('affiliates:recordSignup'),
    share: ask('affiliates:share'),
    copy: ask('affiliates:copy'),
  },
  onboarding: {
    save: ask('onboarding:save'),
  },
  app: {
    getPath: ask('app:getPath'),
    hasTray: ask('app:hasTray'),
    onNavigate: hear('app:navigate'),
    onRunPreview: hear('app:runPreview'),
  },
  sync: {
    getState: ask('sync:getState'),
    signIn: ask('sync:signIn'),
    signUp: ask('sync:signUp'),
    getGoogleTokens: ask('sync:getGoogleTokens'),
    signInWithGoogle: ask('sync:signInWithGoogle'),
    signInWithApple: ask('sync:signInWithApple'),
    signOut: ask('sync:signOut'),
    enable: ask('sync:enable'),
    disable: ask('sync:disable'),
    resync: ask('sync:resync'),
    onState: hear('sync:state'),
    onFileProgress: hear('file:progress'),
    onSyncSkip: hear('sync:skipped'),
  },
  e2ee: {
    status: ask('e2ee:status'),
    exportKey: ask('e2ee:exportKey'),
    saveKey: ask('e2ee:saveKey'),
    setup: ask('e2ee:setup'),
    ackRecovery: ask('e2ee:ackRecovery'),
    unlock: ask('e2ee:unlock'),
    rotateRecovery: ask('e2ee:rotateRecovery'),
    disable: ask('e2ee:disable'),
    reviewDevice: ask('e2ee:reviewDevice'),
    approveDevice: ask('e2ee:approveDevice'),
    denyDevice: ask('e2ee:denyDevice'),
    denyAllDevices: ask('e2ee:denyAllDevices'),
    confirmHandoff: ask('e2ee:confirmHandoff'),
    retryHandoff: ask('e2ee:retryHandoff'),
    continueWithoutEncryption: ask('e2ee:continueWithoutEncryption'),
    startQrLink: ask('e2ee:qrLinkStart'),
    approveQrLink: ask('e2ee:qrLinkApprove'),
    declineQrLink: ask('e2ee:qrLinkDecline'),
    cancelQrLink: ask('e2ee:qrLinkCancel'),
    getQrLinkState: ask('e2ee:qrLinkGetState'),
    onQrLinkState: hear('e2ee:qrLinkState'),
  },
  account: {
    deletionStatus: ask('account:deletionStatus'),
    requestDeletion: ask('account:requestDeletion'),
    cancelDeletion: ask('account:cancelDeletion'),
    changePassword: ask('account:changePassword'),
    mobileSignInToken: ask('billing:mobileSignInToken'),
  },
  shareLinks: {
    create: ask('shareLinks:create'),
    list: ask('shareLinks:list'),
    revoke: ask('shareLinks:revoke'),
    onProgress: hear('shareLinks:progress'),
  },
  share: {
    lookup: ask('share:lookup'),
    people: ask('share:people'),
    members: ask('share:members'),
    sendToInbox: ask('share:sendToInbox'),
    toCollection: ask('share:toCollection'),
    createCollection: ask('share:createCollection'),
    addMember: ask('share:addMember'),
    removeMember: ask('share:removeMember'),
    keep: ask('share:keep'),
  },
  team: {
    create: ask('team:create'),
    join: ask('team:join'),
    list: ask('team:list'),
    members: ask('team:members'),
    leave: ask('team:leave'),
    shareClip: ask('team:shareClip'),
    shareSnippet: ask('team:shareSnippet'),
    deleteClip: ask('team:deleteClip'),
    listen: ask('team:listen'),
    stopListen: ask('team:stopListen'),
    onClips: hear('team:clips'),
    onSnippets: hear('team:snippets'),
  },
  'team.board': {
    create: ask('team:board:create'),
    delete: ask('team:board:delete'),
    addItem: ask('team:board:addItem'),
    addText: ask('team:board:addText'),
    move: ask('team:board:move'),
    removeItem: ask('team:board:removeItem'),
    listen: ask('team:board:listen'),
    stopListen: ask('team:board:stopListen'),
    setCursor: ask('team:board:setCursor'),
    removeCursor: ask('team:board:removeCursor'),
    listenCursors: ask('team:board:cursors:listen'),
    stopCursors: ask('team:board:cursors:stop'),
    onItems: hear('team:board:items'),
    onCursors: hear('team:board:cursors'),
  },
  'team.boards': {
    listen: ask('team:boards:listen'),
    stopListen: ask('team:boards:stopListen'),
    onBoards: hear('team:boards'),
  },
} as const satisfies { [Space in keyof BridgeNamespaces]: Record<keyof BridgeNamespaces[Space], BridgeMember> }

type Members = typeof BRIDGE_MEMBERS
type Entry = {
  [Space in keyof Members]: {
    [Name in keyof Members[Space]]: Members[Space][Name] extends { kind: infer Kind; channel: infer Channel }
      ? {
          kind: Kind
          channel: Channel
          member: Name extends keyof BridgeNamespaces[Space] ? BridgeNamespaces[Space][Name] : never
        }
      : never
  }[keyof Members[Space]]
}[keyof Members]

type Of<Kind extends MemberKind> = Extract<Entry, { kind: Kind }>
type Fn<Member> = Member extends (...args: infer Args) => infer Answer ? (...args: Args) => Answer : never

/** Requests by channel, as the page calls them. */
export type RequestChannels = { [One in Of<'ask'> as One['channel']]: Fn<One['member']> }
/** Messages without an answer, by channel. */
export type MessageChannels = { [One in Of<'tell'> as One['channel']]: Fn<One['member']> }
/** Pushed events by channel, with their payload; `undefined` for the ones without. */
export type EventPayloads = {
  [One in Of<'hear'> as One['channel']]: One['member'] extends (listener: (payload: infer Payload) => void) => unknown
    ? Payload
    : undefined
}
