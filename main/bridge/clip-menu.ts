import { detectEntities } from '../../packages/shared/entities.ts'
import { cutText } from '../../packages/shared/cut-text.ts'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { isSharedClipItem, memberOfGhost } from '../../packages/shared/cloud-clips.ts'
import { isPreviewableMediaClip } from '../../packages/shared/clip-media.ts'
import { safeExternalUrl } from '../../packages/shared/external-urls.ts'
import { mapsSearchUrl } from '../../packages/shared/maps-links.ts'
import { isRecoveryCodeClip } from '../../packages/shared/recovery-clip.ts'
import { SYSTEM_COLLECTIONS, type Collection } from '../../packages/shared/search-filters.ts'
import { SHARE_LINK_DAYS } from '../../packages/shared/share-links.ts'
import type { ClipMenuAction, ClipMenuActionName } from '../../packages/shared/vellumate-api.ts'
import { domainFromSourceUrl } from '../../packages/shared/website-rules.ts'
import type { MenuAction, MenuTemplate, Submenu } from '../../platform/menus.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import { isBackendConfigured, SHARE_LINK_BASE_URL } from '../core/configuration.ts'
import { getSettings } from '../core/settings-store.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'
import { leaveCollection } from './collection-handlers.ts'
import { storedPaths } from '../capture/files/file-clips.ts'
import { filesThere } from '../capture/files/paths-on-disk.ts'
import type { SettingsChanges } from '../services/settings-changes.ts'

type Entry = MenuAction | Submenu
/** The page carries the action out. */
type Choose = (action: ClipMenuActionName, arg?: string) => () => void

const TEXT_KINDS: readonly string[] = ['text', 'code', 'url', 'html', 'richtext']
const MOST_OF_AN_ENTITY = 3
/** The shelf's own tabs; nothing is put into them by hand. */
const FIXED_TABS: readonly string[] = [
  SYSTEM_COLLECTIONS.ALL,
  SYSTEM_COLLECTIONS.PINNED,
  SYSTEM_COLLECTIONS.FAVORITES,
  SYSTEM_COLLECTIONS.SHARED_WITH_ME,
]

const TEXT_AI_ACTIONS = [
  ['Summarize', 'summarize'],
  ['Shorten', 'shorten'],
  ['Fix grammar', 'fix'],
  ['Explain', 'explain'],
  ['Rewrite', 'rewrite'],
  ['Draft reply', 'reply'],
  ['Extract emails, phones, links…', 'extract'],
  ['Translate', 'translate'],
] as const
const IMAGE_AI_ACTIONS = [['Extract text (OCR)', 'ocr']] as const

const shorten = (text: string, limit: number) => (text.length > limit ? `${cutText(text, limit - 1)}…` : text)
const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((one) => typeof one === 'string' && one !== '') : []

/** The menu's parts with a line between them. */
const separated = (parts: readonly (readonly Entry[])[]): MenuTemplate =>
  parts
    .filter((part) => part.length > 0)
    .flatMap((part, place) => [...(place > 0 ? ['separator' as const] : []), ...part])

const labelled = (choices: readonly (readonly [label: string, arg: string])[], choose: (arg: string) => () => void) =>
  choices.map(([label, arg]) => ({ label, pick: choose(arg) }))

function contentPart(clip: ClipboardItem, choose: Choose): Entry[] {
  const isText = TEXT_KINDS.includes(clip.type)
  const isRich = clip.type === 'html' || clip.type === 'richtext'
  const entries: Entry[] = []
  if (isText)
    entries.push(
      { label: 'Copy as plain text', pick: choose('copyPlain') },
      {
        label: 'Copy formatted…',
        submenu: [
          { label: 'Match destination style', pick: choose('format', 'match') },
          ...(isRich ? [{ label: 'Clean formatting (keep structure)', pick: choose('format', 'clean') }] : []),
        ],
      },
    )
  if (isBackendConfigured && !isRecoveryCodeClip(clip.metadata) && (isText || clip.type === 'image'))
    entries.push({
      label: 'AI',
      submenu: labelled(isText ? TEXT_AI_ACTIONS : IMAGE_AI_ACTIONS, (action) => choose('ai', action)),
    })
  return entries
}

const shareLinkEntry = (choose: Choose): Entry => ({
  label: 'Copy share link',
  submenu: SHARE_LINK_DAYS.map((days) => ({
    label: `${days} ${days === 1 ? 'day' : 'days'}`,
    pick: choose('shareLink', String(days)),
  })),
})

function flagsPart({ isPinned, isFavorite, metadata }: ClipboardItem, choose: Choose): Entry[] {
  return [
    { label: isPinned ? 'Unpin' : 'Pin', pick: choose('togglePin') },
    { label: isFavorite ? 'Remove from favorites' : 'Add to favorites', pick: choose('toggleFavorite') },
    { label: metadata.sensitive ? 'Show as normal' : 'Blur / mark sensitive', pick: choose('toggleSensitive') },
    { label: 'Duplicate', pick: choose('duplicate') },
  ]
}

/** What the text names, ready to be called, written to or looked up. */
function entitiesPart({ type, content, metadata }: ClipboardItem, open: (url: string) => () => void): Entry[] {
  const { mapsProvider } = getSettings()
  const maps = mapsProvider === 'google' ? 'Google' : 'Apple'
  const some = (list: unknown) => textsOf(list).slice(0, MOST_OF_AN_ENTITY)
  const { addresses, phones } = metadata.entities ?? {}
  const text = type === 'html' ? String(metadata.plainText ?? '') : type === 'image' || type === 'file' ? '' : content
  // Older versions stored only the end of an address such as "jürgen@example.com".
  const emails = detectEntities(text)?.emails ?? metadata.entities?.emails
  return [
    ...some(addresses).map((address) => ({
      label: `Open in ${maps} Maps: ${shorten(address, 40)}`,
      pick: open(mapsSearchUrl(mapsProvider, address)),
    })),
    ...some(phones).map((phone) => ({
      label: `Call ${shorten(phone, 24)}`,
      pick: open(`tel:${phone.replace(/[^+\d]/g, '')}`),
    })),
    ...some(emails).map((email) => ({
      label: `Email ${shorten(email, 40)}`,
      pick: open(`mailto:${encodeURIComponent(email).replace('%40', '@')}`),
    })),
  ]
}

function colorPart({ metadata }: ClipboardItem, copy: (text: string) => () => void): Entry[] {
  const hex = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(String(metadata.color?.hex))
  if (!hex) return []
  const rgb = `rgb(${hex
    .slice(1)
    .map((channel) => Number.parseInt(channel, 16))
    .join(', ')})`
  return [{ label: 'Copy color as', submenu: [hex[0], rgb].map((text) => ({ label: text, pick: copy(text) })) }]
}

async function filePart(
  clip: ClipboardItem,
  { desktop, overlay }: Pick<CoreServices, 'desktop' | 'overlay'>,
  choose: Choose,
): Promise<Entry[]> {
  const { dialogs, app } = desktop
  // The shelf would lie on the program that opens, without the keyboard.
  const reveal = (path: string) => void dialogs.reveal(path).then(() => overlay.hideOverlay())
  if (clip.type !== 'file') return []
  const [path] = await filesThere(storedPaths(clip))
  const revealLabel = app.info.platform === 'darwin' ? 'Show in Finder' : 'Show in file manager'
  return [
    { label: 'Download…', pick: choose('downloadFile') },
    ...(path
      ? [
          { label: 'Open', pick: choose('open') },
          { label: revealLabel, pick: () => reveal(path) },
        ]
      : []),
  ]
}

/** Shows a clip's menu. What is picked is carried out by the page, or here where it needs no page. */
export function createClipMenu(
  services: CoreServices,
  { blockWebsiteDomain }: Pick<SettingsChanges, 'blockWebsiteDomain'>,
): RequestHandlers['clipboard:contextMenu'] {
  const { desktop, library, sharing, pasteHandlers, events, overlay } = services

  const open = (address: string) => () => {
    const url = safeExternalUrl(address)
    if (url) void desktop.dialogs.openExternal(url).then(() => overlay.hideOverlay())
  }
  const copy = (text: string) => () => void pasteHandlers.handleTextPaste(text, false)

  function collectionsFor(): Collection[] {
    const own = library.getCollections().filter(({ kind }) => kind === 'manual' || kind === 'shared')
    return [...own.filter(({ id }) => !FIXED_TABS.includes(id)), ...sharing.albumCollections()]
  }

  /** Only of a single clip that is the user's own. */
  async function ownParts(clip: ClipboardItem, choose: Choose): Promise<Entry[][]> {
    const { type, content, metadata } = clip
    const domain = typeof metadata.sourceUrl === 'string' ? domainFromSourceUrl(metadata.sourceUrl) : null
    const block = { label: `Don't keep copies from ${domain}`, pick: () => void blockWebsiteDomain(domain!, clip.id) }
    return [
      flagsPart(clip, choose),
      type === 'url' && safeExternalUrl(content) ? [{ label: 'Open link in browser', pick: open(content) }] : [],
      // They would spell out what the card hides.
      ...(metadata.sensitive === true ? [] : [entitiesPart(clip, open), colorPart(clip, copy)]),
      await filePart(clip, services, choose),
      domain ? [block] : [],
    ]
  }

  async function menuOf(clip: ClipboardItem, ids: string[], asking: DesktopWindow): Promise<MenuTemplate> {
    const choose: Choose = (action, arg) => () => {
      const choice: ClipMenuAction = { action, ids, id: clip.id, ...(arg !== undefined && { arg }) }
      events.toWindow(asking, 'clipboard:menuAction', choice)
    }
    const isSingle = ids.length === 1
    const isOwn = !isSharedClipItem(clip)
    const items = isSingle ? '' : ` ${ids.length} items`
    const collections = collectionsFor()

    const single: Entry[] = []
    if (isSingle) {
      if (isPreviewableMediaClip(clip)) single.push({ label: 'Preview', pick: choose('preview') })
      if (!isOwn) single.push({ label: 'Keep in my history', pick: choose('keep') })
      const mayLeave = isOwn && !isRecoveryCodeClip(clip.metadata)
      if (mayLeave && sharing.isEnabled()) single.push({ label: 'Share…', pick: choose('share') })
      if (mayLeave && isBackendConfigured && SHARE_LINK_BASE_URL) single.push(shareLinkEntry(choose))
      single.push(...contentPart(clip, choose))
    }
    const collect: Entry = {
      label: isSingle ? 'Add to collection' : `Add${items} to collection`,
      submenu: collections.map(({ id, name }) => ({ label: shorten(name, 40), pick: choose('addToCollection', id) })),
    }
    const leave = (collectionId: string) => () => {
      for (const id of ids) leaveCollection(services, collectionId, id)
      events.toOverlay('collections:updated')
    }
    const holding = collections.filter(({ id, kind }) => kind === 'manual' && clip.collectionIds.includes(id))
    return separated([
      [
        { label: `Paste${items}`, pick: choose('paste') },
        { label: `Copy${items}`, pick: choose('copy') },
        ...single,
        ...(collections.length > 0 ? [collect] : []),
        ...holding.map(({ id, name }) => ({ label: `Remove${items} from ${shorten(name, 40)}`, pick: leave(id) })),
      ],
      ...(isSingle && isOwn ? await ownParts(clip, choose) : []),
      [{ label: `Delete${items}`, pick: choose('delete') }],
    ])
  }

  return async (asking, id, selectedIds = [], place) => {
    const clip = library.getItemsByIds([id])[0] ?? sharing.getItem(id)
    if (!clip && memberOfGhost(id)) {
      const remove = () => events.toWindow(asking, 'clipboard:menuAction', { action: 'delete', ids: [id], id })
      await desktop.menus.popup(
        [{ label: 'Remove from collection', pick: remove }],
        overlay.getOverlayWindow() ?? undefined,
        place,
      )
      return true
    }
    if (!clip) return false
    const ids = selectedIds.length > 1 && selectedIds.includes(id) ? selectedIds : [id]
    await desktop.menus.popup(await menuOf(clip, ids, asking), overlay.getOverlayWindow() ?? undefined, place)
    return true
  }
}
