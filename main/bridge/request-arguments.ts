import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { MessageChannels, RequestChannels } from '../../packages/shared/bridge-members.ts'
import type { ClipKind, ClipType, EntityKind } from '../../packages/shared/clip.ts'
import { normalizeRetentionPolicy } from '../../packages/shared/retention.ts'
import type { SearchFilters, SmartCollectionRule } from '../../packages/shared/search-filters.ts'
import type { FeedbackCapture, FeedbackPost, PreviewRequest } from '../../packages/shared/vellumate-api.ts'
import {
  anyRecord,
  count,
  flag,
  number,
  oneOf,
  optional,
  record,
  text,
  texts,
  type Reader,
} from './argument-readers.ts'

type Channels = RequestChannels & MessageChannels
type Readers<Args extends unknown[]> = { [Place in keyof Args]-?: Reader<Args[Place]> }
/** One reader for each argument of each channel that has any. */
type ArgumentReaders = {
  [Channel in keyof Channels as Parameters<Channels[Channel]> extends [] ? never : Channel]: Readers<
    Parameters<Channels[Channel]>
  >
}

/** For handlers that check the value themselves. */
const asGiven = <Value>(value: unknown) => value as Value
const isTrue: Reader<boolean> = (value) => value === true

// A name that does not exist finds nothing.
const clipType = text as Reader<ClipType>
const clipKind = text as Reader<ClipKind>

const filters = record<SearchFilters>({
  query: text,
  collectionId: optional(text),
  type: optional(clipType),
  favoritesOnly: optional(flag),
  deviceId: optional(text),
  devicePlatforms: optional(texts),
  kind: optional(clipKind),
})

const rules = record<SmartCollectionRule>({
  videoFiles: optional(flag),
  imageFiles: optional(flag),
  types: optional(texts as Reader<ClipType[]>),
  sourceApps: optional(texts),
  entityKinds: optional(texts as Reader<EntityKind[]>),
})

const ARGUMENTS: ArgumentReaders = {
  'settings:update': [(value) => (value == null ? {} : (anyRecord(value) as Partial<AppSettings>))],
  'settings:openWindow': [optional(text)],
  'ai:turnOn': [oneOf('aiEnabled', 'aiImageCaptions')],
  'history:retentionPreview': [(value) => normalizeRetentionPolicy(anyRecord(value))],

  'clipboard:search': [filters, optional(count), optional(count), optional(number)],
  'clipboard:prewarmSearch': [filters],
  'clipboard:get': [text],
  'clipboard:resolveImage': [text],
  'clipboard:delete': [text],
  'clipboard:deleteMany': [texts],
  'clipboard:planDelete': [texts],
  'clipboard:clear': [asGiven],
  'clipboard:toggleFavorite': [text],
  'clipboard:togglePin': [text],
  'clipboard:toggleSensitive': [text],
  'clipboard:duplicate': [text],
  'clipboard:paste': [text],
  'clipboard:pastePlain': [text],
  'clipboard:copy': [text],
  'clipboard:copyPlain': [text],
  'clipboard:format': [text, oneOf('match', 'clean', 'plain')],
  'clipboard:pasteMany': [texts, optional(text), isTrue],
  'clipboard:quickLook': [text],
  'clipboard:resolveMedia': [text, optional(oneOf('preview'))],
  'clipboard:openItem': [text],
  'clipboard:downloadFile': [text, optional(record({ skipConfirm: optional(flag) }))],
  'clipboard:retryTransfer': [text],
  'clipboard:contextMenu': [text, optional(texts), optional(record({ x: number, y: number }))],
  'clipboard:dragStart': [(value) => (Array.isArray(value) ? texts(value) : text(value))],
  'trash:list': [optional(count)],
  'trash:restore': [text],
  'trash:purge': [text],
  'capture:blockWebsite': [text, optional(text)],

  'collections:create': [text],
  'collections:createSmart': [text, rules],
  'collections:updateSmart': [text, text, rules],
  'collections:setEnabled': [text, flag],
  'collections:rename': [text, text],
  'collections:delete': [text],
  'collections:deleteWithUndo': [text],
  'collections:reorder': [texts],
  'collections:addItem': [text, text],
  'collections:removeItem': [text, text],
  'snippets:create': [text, text, optional(text)],
  'snippets:update': [text, record({ trigger: optional(text), body: optional(text), name: optional(text) })],
  'snippets:delete': [text],
  'snippets:expand': [text, isTrue],
  'ai:action': [text, text, optional(text)],
  'ai:ask': [text],

  'overlay:runPreview': [asGiven<PreviewRequest>],
  'startup:set': [flag],
  'shell:openExternal': [asGiven],
  'shell:showItemInFolder': [asGiven],
  'feedback:create': [record<FeedbackPost>({ title: text, body: text, tags: texts })],
  'feedback:submitCapture': [
    record<FeedbackCapture>({
      category: text,
      description: text,
      whyItMatters: text,
      url: text,
      screen: text,
      userAgent: text,
    }),
  ],
  'diagnostics:rendererError': [
    record({
      message: (value) => (value === undefined ? 'Unknown renderer error' : String(value)),
      stack: optional(text),
      source: optional(text),
      fatal: optional(flag),
    }),
  ],
  'diagnostics:breadcrumb': [record({ category: text, action: text, detail: optional(text) })],
  'quickPaste:syncVisibleOrder': [texts],
  'queue:add': [asGiven],
  'queue:remove': [asGiven],
  'queue:reorder': [asGiven],
  'shortcuts:try': [asGiven],
  'shortcuts:tryQuickPastePrefix': [asGiven],
  'affiliates:recordSignup': [optional(text)],
  'affiliates:share': [asGiven],
  'affiliates:copy': [asGiven],
  'onboarding:save': [anyRecord],
  'app:getPath': [text],

  'sync:signIn': [text, text],
  'sync:signUp': [text, text],
  'sync:signInWithGoogle': [text, text],
  'sync:signInWithApple': [text, text],
  'e2ee:unlock': [text],
  'e2ee:reviewDevice': [text],
  'e2ee:approveDevice': [text, text],
  'e2ee:denyDevice': [text],
  'e2ee:confirmHandoff': [isTrue],
  'e2ee:qrLinkStart': [(value) => (value === 'request' ? 'request' : 'grant')],
  'account:changePassword': [text, text],
  'shareLinks:create': [text, optional(record({ expiryDays: optional(number) }))],
  'shareLinks:revoke': [text],
  'share:lookup': [text],
  'share:members': [text],
  'share:sendToInbox': [text, text],
  'share:toCollection': [text, text],
  'share:createCollection': [text],
  'share:addMember': [text, text],
  'share:removeMember': [text, text],
  'share:keep': [text],
  'team:create': [text],
  'team:join': [text],
  'team:members': [text],
  'team:leave': [text],
  'team:shareClip': [text, text],
  'team:shareSnippet': [text, text],
  'team:deleteClip': [text, text],
  'team:listen': [text],
  'team:stopListen': [text],
  'team:board:create': [text, text],
  'team:board:delete': [text, text],
  'team:board:addItem': [text, text, text, number, number],
  'team:board:addText': [text, text, text, number, number],
  'team:board:move': [text, text, text, number, number],
  'team:board:removeItem': [text, text, text],
  'team:board:listen': [text, text],
  'team:board:stopListen': [text],
  'team:board:setCursor': [text, text, number, number],
  'team:board:removeCursor': [text, text],
  'team:board:cursors:listen': [text, text],
  'team:board:cursors:stop': [text],
  'team:boards:listen': [text],
  'team:boards:stopListen': [text],
}

/**
 * What a page sent, as the channel's handler may rely on it: pages show content from outside, so nothing that they send
 * is taken on trust.
 */
export function readArguments(channel: keyof Channels, args: readonly unknown[]): unknown[] {
  const readers: readonly Reader<unknown>[] = channel in ARGUMENTS ? ARGUMENTS[channel as keyof ArgumentReaders] : []
  return readers.map((read, place) => read(args[place]))
}
