import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import { randomUUID } from 'node:crypto'
import { CLIP_TYPES, type ClipboardItem, type ItemMetadata } from '../../../packages/shared/clip.ts'
import { repairedClipUpdatedAt } from '../../../packages/shared/clip-timeline.ts'
import { normalizeCopyCount } from '../../../packages/shared/image-identity.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { computeClipHash } from '../../core/content-hash.ts'
import { contentOf, rememberContent } from '../store/clip-content.ts'
import { itemOfRow } from './clip-records.ts'
import { clipRow, insertClip, updateClip, type StoredClip } from '../store/clip-table.ts'
import { deviceColumns, mediaColumns, searchColumns } from './derived-columns.ts'
import { findExistingUpsertRow } from './matching-clip.ts'
import { freeHash } from './picture-hashes.ts'
import { findSamePicture } from './same-picture.ts'
import { normalizeImageMetadata } from './prepared-picture.ts'
import { isTime, LAST_TIME, recordOf, textOf, withoutWrongTimes } from '../../../packages/shared/metadata-values.ts'
import { withSearchContext } from './search-context.ts'
import { forgetMovedTexts, openTexts, sealTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'

/** A clip to store. Whatever is missing, or of the wrong kind, takes its usual value. */
export type UpsertInput = Partial<Omit<ClipboardItem, 'copyCount' | 'collectionIds'>> & {
  copyCount?: number | string
  /** From the cloud: it merges with the same content here instead of counting as another copy. */
  remote?: boolean
  /** The picture lies in the file that `metadata.imagePath` names already: a new row keeps no second one. */
  isOffloaded?: boolean
  /** The content sealed beforehand, by `prepareCopy`. */
  sealedContent?: string
  /** The stored picture that shows the same, found beforehand by `findSamePicture`: this never decodes one. */
  samePicture?: string | null
}

const timeOf = (value: unknown, now: number) => (isTime(value) ? value : now)

function readInput(input: UpsertInput, now: number) {
  // A newer version may send kinds of clips that no page here can draw.
  const type = CLIP_TYPES.find((known) => known === input.type) ?? 'text'
  const content = textOf(input.content)
  const remote = !!input.remote
  const metadata: ItemMetadata = { ...withoutWrongTimes(recordOf(input.metadata)) }
  if (remote) delete metadata.imagePath // It names a folder of the device that sent it.
  return {
    type,
    content,
    preview: textOf(input.preview),
    title: textOf(input.title),
    metadata,
    sourceApp: textOf(input.sourceApp) || null,
    copyCount: normalizeCopyCount(input.copyCount),
    id: textOf(input.id) || randomUUID(),
    hash: textOf(input.hash) || computeClipHash(type, content),
    isOffloaded: input.isOffloaded === true,
    sealedContent: input.sealedContent,
    samePicture: input.samePicture,
    createdAt: timeOf(input.createdAt, now),
    updatedAt: timeOf(input.updatedAt, now),
    isFavorite: input.isFavorite ? 1 : 0,
    isPinned: input.isPinned ? 1 : 0,
    remote,
  }
}

type Incoming = ReturnType<typeof readInput>

/**
 * The one way for a clip into the library: a new row, or the row of the same content brought up to date.
 * It never decodes a picture: `normalizeImageMetadata` gives one its thumbnail beforehand.
 */
export function upsertItem(store: Store, input: UpsertInput, now = Date.now()): ClipboardItem {
  const clip = readInput(input, now)
  const { row, content } = store.transaction(() => {
    const stored = findExistingUpsertRow(store, clip)
    if (!stored) {
      const isNewCopy = !clip.remote && input.createdAt === undefined && input.updatedAt === undefined
      const row = insert(store, isNewCopy ? asNewest(store, clip, now) : clip)
      return { row, content: clip.isOffloaded ? '' : clip.content }
    }
    if (clip.remote) mergeFromCloud(store, stored, clip)
    else countCopy(store, stored, now, clip)
    return { row: clipRow(store, stored.id)!, content: sameContent(store, stored, clip) }
  })
  rememberContent(store, row.id, content)
  return itemOfRow(store, row, content)
}

/** A clip from another device: a picture that reached both, re-encoded on the way, stays one clip. */
export async function receiveClip(store: Store, clip: UpsertInput): Promise<ClipboardItem> {
  const { type, content, metadata, createdAt } = readInput(clip, Date.now())
  if (type !== 'image') return upsertItem(store, { ...clip, remote: true })
  const picture = { ...clip, metadata: await normalizeImageMetadata(type, content, metadata), remote: true }
  const copiedAt = clipShelfRecency({ createdAt, metadata })
  const samePicture =
    clip.samePicture === undefined
      ? await findSamePicture(store, { ...picture, createdAt: copiedAt })
      : clip.samePicture
  return upsertItem(store, { ...picture, samePicture })
}

/** What the row holds. A long text is known by its hash faster than it is opened. */
const sameContent = (store: Store, { id, type, hash }: StoredClip, { content }: Incoming) =>
  content.length >= LONG_TEXT && computeClipHash(type, content) === hash ? content : contentOf(store, id)

function insert(store: Store, clip: Incoming) {
  const metadata = withSearchContext(clip)
  const row = {
    id: clip.id,
    type: clip.type,
    content: clip.isOffloaded ? '' : (clip.sealedContent ?? store.cipher.encrypt(clip.content)),
    ...sealTexts(store, clip, metadata),
    is_favorite: clip.isFavorite,
    is_pinned: clip.isPinned,
    copy_count: clip.copyCount,
    source_app: clip.sourceApp,
    created_at: clip.createdAt,
    updated_at: clip.updatedAt,
    hash: freeHash(store, clip),
    ...mediaColumns(clip.type, clip.content, clip, metadata),
    ...searchColumns(clip.type, clip.content, metadata),
    ...deviceColumns(metadata),
  }
  insertClip(store, row)
  return row
}

/** Nothing stands in front of a new copy, not even what was copied while some device's clock was ahead. */
function frontPlace(store: Store, now: number): number {
  const newest = store.get<{ updated_at: number }>(
    'SELECT updated_at FROM clipboard_items WHERE deleted_at IS NULL ORDER BY updated_at DESC LIMIT 1',
  )
  return newest && newest.updated_at > now ? Math.min(newest.updated_at + 1, LAST_TIME) : now
}

function asNewest(store: Store, clip: Incoming, now: number): Incoming {
  const place = frontPlace(store, now)
  if (place === now) return clip
  return { ...clip, updatedAt: place, metadata: { ...clip.metadata, contentEventAt: place } }
}

/**
 * The same content was copied again: it counts once more and moves to the front, and stays what it was but for its
 * formatting. Two links with the same words lead to different places, and the user wants the one that he copied last.
 */
function countCopy(store: Store, row: StoredClip, copiedAt: number, copy: Pick<Incoming, 'sourceApp' | 'metadata'>) {
  const stored = openTexts(store, row)
  const html = textOf(copy.metadata.html).trim() ? { html: copy.metadata.html } : {}
  const now = frontPlace(store, copiedAt)
  updateClip(store, row.id, {
    copy_count: row.copy_count + 1,
    updated_at: now,
    source_app: copy.sourceApp ?? row.source_app,
    ...(stored && sealTexts(store, stored, { ...stored.metadata, ...html, contentEventAt: now })),
  })
}

/** A copy from the shelf, where the clip's source is the shelf itself. */
export function bumpItem(store: Store, id: string, now = Date.now()): ClipboardItem | null {
  const row = clipRow(store, id)
  if (!row) return null
  countCopy(store, row, now, { sourceApp: null, metadata: {} })
  return itemOfRow(store, clipRow(store, id)!)
}

const isInflated = (updatedAt: number, copiedAt: number) => repairedClipUpdatedAt(updatedAt, copiedAt) !== null

/** Joins what another device knows of a clip with what is known here; neither side loses anything to the other. */
function mergeFromCloud(store: Store, row: StoredClip, clip: Incoming): void {
  const stored = openTexts(store, row)
  const before = stored?.metadata ?? {}
  const here = clipShelfRecency({ createdAt: row.created_at, metadata: before })
  const there = clipShelfRecency(clip)
  const lastCopy = Math.max(here, there)
  const createdAt = Math.min(row.created_at, clip.createdAt)
  const metadata: ItemMetadata = { ...before, ...clip.metadata }
  // An echo of an earlier copy must not make the clip look older than its place: the next one would move it back.
  if (clipShelfRecency({ createdAt, metadata }) < lastCopy) metadata.contentEventAt = lastCopy
  const texts = {
    title: clip.title || (stored ?? row).title,
    preview: clip.preview || (stored ?? row).preview,
  }
  const next = {
    created_at: createdAt,
    // The later of the two places, unless one was pushed there by no copy.
    updated_at:
      isInflated(row.updated_at, here) || isInflated(clip.updatedAt, there)
        ? lastCopy
        : Math.max(row.updated_at, clip.updatedAt),
    copy_count: Math.max(row.copy_count, clip.copyCount),
    source_app: clip.sourceApp ?? row.source_app,
  }
  const isSame =
    Object.entries(next).every(([column, value]) => row[column as keyof typeof next] === value) &&
    texts.title === (stored ?? row).title &&
    texts.preview === (stored ?? row).preview &&
    JSON.stringify(metadata) === JSON.stringify(before)
  if (isSame) return

  const content = clip.content || (row.type === 'image' ? '' : contentOf(store, row.id))
  const media = mediaColumns(row.type, content, texts, metadata)
  const device = deviceColumns(metadata)
  const sealed = sealTexts(store, texts, metadata)
  updateClip(store, row.id, {
    ...next,
    ...sealed,
    ...searchColumns(row.type, content, metadata),
    is_image: Math.max(row.is_image, media.is_image),
    is_video: Math.max(row.is_video, media.is_video),
    device_id: device.device_id || row.device_id || '',
    device_platform: device.device_platform || row.device_platform || '',
  })
  forgetMovedTexts(store, row.id, row, sealed)
}
