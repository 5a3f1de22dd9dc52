import { setImmediate as nextTurn } from 'node:timers/promises'
import type { CapturedClip, ClipboardItem, Entities, ItemMetadata } from '../../packages/shared/clip.ts'
import { isCaptionableVisualClip } from '../../packages/shared/clip-media.ts'
import { entityKindList } from '../../packages/shared/entities.ts'
import { holdsKey } from '../../packages/shared/key-texts.ts'
import { inferUrlPageTitleFromBrowserContext } from '../../packages/shared/page-titles.ts'
import { detectProvenance } from '../../packages/shared/provenance.ts'
import { videoLinkThumbnailUrl } from '../../packages/shared/youtube-links.ts'
import { isMarkedByPasswordManager, MAX_TEXT_SCAN } from '../../packages/shared/sensitive-content.ts'
import { addToClip, isPresent, type CaptureContext } from './capture-context.ts'
import { isSensitiveCopy } from './describe-copy.ts'
import { enrichFileClip, fileInfosOf } from './files/file-clips.ts'
import { takeSnapshots } from './file-transfers.ts'
import { temporaryPictures } from './files/pictures-in-text.ts'
import { UNKNOWN_SOURCE } from './sources/foreground-record.ts'
import { getSourceOfCopy, type ForegroundSource } from './sources/foreground-source.ts'
import { getPlainText } from './clipboard/html-text.ts'
import { shouldIgnoreCopy, type IgnoreSettings } from './ignore-rules.ts'
import { fetchImageAsDataUrl, unfurlUrl } from './link-previews.ts'
import { detectEntitiesNative, mightContainEntities } from './native-entities.ts'

const MAX_ENTITIES = 8

/** Asks the system and the web about a copy. Tests answer in their place. */
export interface Lookups {
  foregroundSource(): Promise<ForegroundSource>
  entities(text: string): ReturnType<typeof detectEntitiesNative>
  unfurl: typeof unfurlUrl
  picture: typeof fetchImageAsDataUrl
}

export const systemLookups: Lookups = {
  foregroundSource: getSourceOfCopy,
  entities: (text) => detectEntitiesNative(text),
  unfurl: unfurlUrl,
  picture: fetchImageAsDataUrl,
}

/** The cloud's part, off unless the user wants it. */
export interface CloudHelp {
  /** Answers with the model's words. */
  aiComplete(request: { action: 'classify'; text: string }): Promise<string>
  captionLater(id: string): void
  searchContextLater(id: string): void
}

/** What the user's settings say at this moment. */
export interface EnrichmentSettings {
  ignore: IgnoreSettings
  aiEnabled: boolean
  aiImageCaptions: boolean
  detectSensitiveContent: boolean
  linkPreviews: boolean
}

/** A copy that was just stored. */
export interface StoredCapture {
  item: ClipboardItem
  clip: CapturedClip
  formats: readonly string[]
  sensitive: boolean
  /** The user asked for it: no rule takes it back. */
  isKept?: boolean
  /** Where the user worked when it was copied. */
  front(): Promise<ForegroundSource>
}

export interface EnrichmentContext extends CaptureContext {
  readonly lookups: Lookups
  readonly cloud?: CloudHelp
  readonly settings: EnrichmentSettings
  /** Told of a copy that a rule has taken back, by its hash. */
  noteWithdrawn?(hash: string): void
}

const isText = (clip: CapturedClip): boolean => clip.type !== 'image' && clip.type !== 'file'

/** Adds to a clip; what gives it a picture may let it be captioned. */
function addVisual(context: EnrichmentContext, id: string, found: ItemMetadata): void {
  if (Object.keys(found).length === 0) return
  const clip = addToClip(context, id, found)
  if (clip && context.settings.aiImageCaptions && isCaptionableVisualClip(clip)) context.cloud?.captionLater(id)
}

const storedMetadata = ({ database }: CaptureContext, id: string): ItemMetadata =>
  database.getListItem(id)?.metadata ?? {}

/** A harmless-looking copy may have joined a clip that the user has marked. */
const isSecret = (context: EnrichmentContext, { item, sensitive }: StoredCapture): boolean =>
  sensitive || storedMetadata(context, item.id).sensitive === true

const unite = (...lists: (readonly string[] | undefined)[]): string[] =>
  [...new Set(lists.flatMap((list) => list ?? []))].slice(0, MAX_ENTITIES)

async function findEntities(context: EnrichmentContext, { item, clip }: StoredCapture): Promise<void> {
  const text = getPlainText(clip)
  if (!isText(clip) || !mightContainEntities(text)) return
  const found = await context.lookups.entities(text)
  if (!found || !isPresent(context, item.id)) return
  const { entities: stored, color } = storedMetadata(context, item.id)
  const lists: Required<Entities> = {
    emails: unite(stored?.emails),
    addresses: unite(found.addresses, stored?.addresses),
    phones: unite(found.phones, stored?.phones),
  }
  const entities: Entities = Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0))
  addToClip(context, item.id, { entities, entityKinds: entityKindList(entities, color) })
}

async function previewLink(context: EnrichmentContext, capture: StoredCapture): Promise<void> {
  const { item, clip } = capture
  // A secret link may work only once.
  if (clip.type !== 'url' || isSecret(context, capture)) return
  const { lookups, settings } = context
  const thumbnailOf = () => {
    const { thumbnail } = storedMetadata(context, item.id)
    return typeof thumbnail === 'string' ? thumbnail : ''
  }
  const known = videoLinkThumbnailUrl(clip.content)
  if (known && !thumbnailOf()) addVisual(context, item.id, { thumbnail: known })

  const page = await lookups.unfurl(clip.content, { fetchHtml: settings.linkPreviews })
  if (!page) return
  const needsPicture = !thumbnailOf() || thumbnailOf().startsWith('http')
  const picture = needsPicture && page.thumbnailUrl && (await lookups.picture(page.thumbnailUrl))
  if (!isPresent(context, item.id)) return
  const title = page.pageTitle?.trim()
  // Its address alone would let the page of the shelf call whatever host the copied page names.
  addVisual(context, item.id, {
    ...(title && typeof storedMetadata(context, item.id).pageTitle !== 'string' && { pageTitle: title }),
    ...(picture && { thumbnail: picture }),
  })
}

/** Copies the files into the program's own folder, so that the clip outlives them, then looks into them. */
async function keepFiles(context: EnrichmentContext, { item, clip }: StoredCapture): Promise<void> {
  const { paths = [], thumbnail } = clip.metadata
  if (clip.type !== 'file' || paths.length === 0) return
  const found = fileInfosOf(paths) // Cut files are soon elsewhere.
  const snapshots = await takeSnapshots(context, item.id, paths, [...paths.keys()], 'failed')
  const localAssets = snapshots.flatMap(({ asset }) => asset ?? [])
  const fileTransfers = snapshots.map(({ transfer }) => transfer)
  if (!isPresent(context, item.id)) return
  // Copied once more, an older clip stands for the files themselves again.
  if (item.content !== clip.content) context.database.setItemContent(item.id, clip.content)
  // What was known of an earlier copy, here or on another device, says nothing of this one.
  const before = { fetchedFiles: undefined, leftBehind: undefined }
  if (!addToClip(context, item.id, { localAssets, fileTransfers, paths, ...before })) return
  const previewPaths = paths.map((path, index) => snapshots[index]?.asset?.snapshotPath ?? path)
  addVisual(context, item.id, await enrichFileClip(paths, Boolean(thumbnail), { previewPaths, found }))
}

/** Copies a text's pictures that lie among another program's temporary files. */
async function keepPictures(context: EnrichmentContext, { item, clip }: StoredCapture): Promise<void> {
  const paths = temporaryPictures(clip)
  if (paths.length === 0) return
  const snapshots = await takeSnapshots(context, item.id, paths, [...paths.keys()], 'failed')
  addToClip(context, item.id, { localAssets: snapshots.flatMap(({ asset }) => asset ?? []) })
}

/**
 * Takes a stored clip back that the user wants ignored. A copy that merged into an older clip, or one that the user has
 * pinned meanwhile, stays: it is not this capture's to remove.
 */
function withdraw(
  { database, tell, noteWithdrawn }: EnrichmentContext,
  { item: { id, copyCount } }: StoredCapture,
): boolean {
  const current = database.getListItem(id)
  if (!current || copyCount > 1 || current.isPinned || current.isFavorite) return false
  // What the user wants nowhere must not lie readable in Recently Deleted for a month.
  database.mergeItemMetadata(id, { sensitive: true })
  database.softDeleteItem(id)
  noteWithdrawn?.(current.hash)
  tell('onRejectedCapture', { id, hash: current.hash })
  return true
}

/** Adds from where a copy came. Returns true when it came from where the user wants nothing kept. */
async function findSource(context: EnrichmentContext, capture: StoredCapture): Promise<boolean> {
  const { clip, formats } = capture
  const { id } = capture.item
  await nextTurn() // Starting a tool takes its time too, and the clip was stored just now.
  const front = await capture.front()
  const source = { ...front, sourceUrl: front.sourceUrl ?? clip.metadata.sourceUrl ?? null }
  const { appName, appIcon, appPath, bundleId, sourceUrl, windowTitle } = source
  const provenance = isText(clip) && detectProvenance(getPlainText(clip), appName, Date.now(), windowTitle)
  await nextTurn()
  if (!isPresent(context, id)) return false
  if (!appName && !appIcon && !sourceUrl) {
    context.tell('onSourceUnknown', id)
    return false
  }
  if (!capture.isKept && shouldIgnoreCopy(context.settings.ignore, source, clip, formats))
    return withdraw(context, capture)

  const stored = context.database.getListItem(id)
  if (!stored) return false
  const sourceLocation = appPath || clip.metadata.sourceLocation
  const found: ItemMetadata = {
    sourceAppPath: appPath,
    ...(bundleId && { sourceBundleId: bundleId }),
    ...(sourceLocation && { sourceLocation }),
    ...(sourceUrl && { sourceUrl }),
    ...(windowTitle && { sourceWindowTitle: windowTitle }),
  }
  const { pageTitle } = stored.metadata
  if (clip.type === 'url' && !(typeof pageTitle === 'string' && pageTitle.trim())) {
    const title = inferUrlPageTitleFromBrowserContext(clip.content, windowTitle, sourceUrl, appName)
    if (title) found.pageTitle = title
  }
  if (provenance) found.provenance = provenance
  const enriched = context.database.enrichSource(id, appName, found)
  if (enriched) context.tell('onCapture', enriched, true)
  return false
}

const removeFiles = ({ assetStore }: EnrichmentContext, { item }: StoredCapture) => assetStore.removeClip(item.id)

/** Asks the cloud whether a text that looks harmless is a secret. */
async function probeSensitivity(context: EnrichmentContext, capture: StoredCapture): Promise<void> {
  const { item, clip } = capture
  const { aiEnabled, detectSensitiveContent } = context.settings
  const text = getPlainText(clip)
  if (!context.cloud || !aiEnabled || !detectSensitiveContent || !isText(clip) || !text.trim()) return
  if (isSecret(context, capture) || holdsKey(text)) return
  const reply = await context.cloud.aiComplete({ action: 'classify', text: text.slice(0, MAX_TEXT_SCAN) })
  if (/^\s*yes\b/i.test(reply)) addToClip(context, item.id, { sensitive: true })
}

async function queueForCloud(context: EnrichmentContext, capture: StoredCapture): Promise<void> {
  if (isSecret(context, capture)) return
  const { settings, cloud } = context
  const { item, clip } = capture
  if (settings.aiImageCaptions && (clip.type === 'image' || isCaptionableVisualClip(item))) cloud?.captionLater(item.id)
  if (settings.aiEnabled && clip.type !== 'image') cloud?.searchContextLater(item.id)
}

/**
 * Finds out about a stored copy what takes longer than storing it. Each finding is added as it comes; what fails leaves
 * the clip as it is. Resolves when nothing more will come.
 */
export async function enrichCapture(context: EnrichmentContext, capture: StoredCapture): Promise<void> {
  const { clip, formats, isKept } = capture
  // Someone who wants to see secrets on the shelf has not agreed to send them.
  const helped = isSensitiveCopy(clip, formats, true) ? { ...context, cloud: undefined } : context
  const attempt = async <Answer>(task: (context: EnrichmentContext, capture: StoredCapture) => Promise<Answer>) => {
    try {
      return await task(helped, capture)
    } catch (error) {
      if (!context.isOver()) console.error(`[clipboard] ${task.name} failed:`, (error as Error).message)
      return undefined
    }
  }
  // Where that shows without its source, nobody is asked about the copy, nor about the page that it links to.
  if (!isKept && shouldIgnoreCopy(context.settings.ignore, UNKNOWN_SOURCE, clip, formats)) {
    if (withdraw(context, capture)) await attempt(removeFiles)
    else if (isMarkedByPasswordManager(formats)) addToClip(context, capture.item.id, { sensitive: true })
    return
  }
  const running = [findEntities, previewLink, keepFiles, keepPictures].map(attempt)
  const isWithdrawn = await attempt(findSource)
  // What was copied in an application that the user excludes must not reach the cloud.
  if (isPresent(context, capture.item.id)) running.push(...[probeSensitivity, queueForCloud].map(attempt))
  await Promise.all(running)
  // Not before: files may have been on their way here when their clip was withdrawn.
  if (isWithdrawn) await attempt(removeFiles)
}
