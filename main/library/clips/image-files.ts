import { existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ClipboardItem, ItemMetadata } from '../../../packages/shared/clip.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { removeUnfinishedFiles, writeWholeFile } from '../../core/whole-files.ts'
import { contentOf } from '../store/clip-content.ts'
import { parseMetadata } from './clip-records.ts'
import { clipRow, updateClip } from '../store/clip-table.ts'
import { makeCardThumbnail } from './prepared-picture.ts'
import { openTexts, sealTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'

const EXTENSIONS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/tiff': 'tiff',
  'image/x-icon': 'ico',
}

/** Where the full pictures of image clips lie, one file a clip. */
export function imageDir(store: Store): string {
  const folder = join(store.folder, 'vellumate-images')
  mkdirSync(folder, { recursive: true })
  return folder
}

export function parseDataUrl(text: string): { mime: string; base64: string } | null {
  const [head, mime] = /^data:(image\/[\w.+-]+);base64,/.exec(text.slice(0, 200)) ?? []
  if (!head || !mime) return null
  const payload = text.slice(head.length)
  const base64 = /\s/.test(payload) ? payload.replace(/\s+/g, '') : payload
  return base64 ? { mime, base64 } : null
}

/**
 * Metadata can come from another device or an imported file: a path is followed only into the library's own folder. A
 * library that has moved, as with a new computer, finds its pictures there too.
 */
function ownImage(store: Store, path: unknown): string | null {
  if (typeof path !== 'string' || !path) return null
  const file = resolve(path)
  const folder = resolve(imageDir(store))
  if (dirname(file) === folder) return file
  const moved = join(folder, basename(file))
  return basename(dirname(file)) === basename(folder) && existsSync(moved) ? moved : null
}

/** A full disk once left pictures that break off; what is no more than the beginning of one does not count as it. */
function isBrokenOff(file: string, picture: Buffer): boolean {
  return statSync(file).size < picture.length && picture.subarray(0, statSync(file).size).equals(readFileSync(file))
}

/** Returns the path of the clip's picture, or null when it could not be written. */
export function writeImageFromDataUrl(
  store: Store,
  id: string,
  dataUrl: string,
  { replace = false } = {},
): string | null {
  const parsed = parseDataUrl(dataUrl)
  if (!parsed) return null
  const path = join(imageDir(store), `${id}.${EXTENSIONS[parsed.mime] ?? 'png'}`)
  if (/[/\\]/.test(id) || ownImage(store, path) !== path) return null
  try {
    const picture = Buffer.from(parsed.base64, 'base64')
    if (replace || !existsSync(path) || isBrokenOff(path, picture)) writeWholeFile(path, picture)
    return path
  } catch (error) {
    console.warn(`[image-files] a picture stays in the library file: ${(error as Error).message}`)
    return null
  }
}

/** SVG has no extension of its own here. */
const isSvg = (picture: Buffer) => /^\s*<(?:\?xml|!--|!doctype|svg)/i.test(picture.toString('utf8', 0, 100))

export function readImageFile(store: Store, path: unknown): Buffer | null {
  const file = ownImage(store, path)
  if (!file) return null
  try {
    return readFileSync(file)
  } catch {
    return null // Gone, or unreadable: the card still has its thumbnail.
  }
}

export function readImageAsDataUrl(store: Store, path: unknown): string | null {
  const picture = readImageFile(store, path)
  if (!picture) return null
  const extension = String(path)
    .slice(String(path).lastIndexOf('.') + 1)
    .toLowerCase()
  const mime = isSvg(picture) ? 'image/svg+xml' : extension === 'jpg' ? 'image/jpeg' : `image/${extension}`
  return `data:${mime};base64,${picture.toString('base64')}`
}

export function removeImageFile(store: Store, path: unknown): void {
  const file = ownImage(store, path)
  try {
    if (file) rmSync(file, { force: true })
  } catch (error) {
    console.warn(`[image-files] a deleted clip's picture stays behind: ${(error as Error).message}`)
  }
}

/**
 * Moves a clip's picture out of the database into a file of its own. A `thumbnail` made from it beforehand is kept
 * where the clip has none.
 */
export function offloadImageToDisk(store: Store, id: string, thumbnail?: string | null): boolean {
  const row = clipRow(store, id)
  const clip = row?.type === 'image' ? openTexts(store, row) : null
  if (!row || !clip || clip.metadata.imagePath) return false
  const content = contentOf(store, row.id)
  const imagePath = content.startsWith('data:image/') ? writeImageFromDataUrl(store, id, content) : null
  if (!imagePath) return false
  const metadata: ItemMetadata = { ...clip.metadata, imagePath }
  if (thumbnail && typeof metadata.thumbnail !== 'string') metadata.thumbnail = thumbnail
  updateClip(store, id, { content: '', ...sealTexts(store, clip, metadata) })
  return true
}

/** A clip's content, a picture read back from its file; empty when the file is gone. */
export function resolveImageContent(store: Store, clip: Pick<ClipboardItem, 'type' | 'content' | 'metadata'>): string {
  if (clip.type !== 'image' || clip.content) return clip.content
  return readImageAsDataUrl(store, clip.metadata.imagePath) ?? ''
}

const MIGRATION_BATCH = 50

/** Gives pictures of older versions, which lie in the database, files of their own, in the background. */
export function migrateImagesToDisk(store: Store, onProgress: (done: number, total: number) => void = () => {}): void {
  removeUnfinishedFiles(imageDir(store)) // A program that was killed left the beginning of a picture behind.
  const inline = "type = 'image' AND content <> ''"
  const { total } = store.get<{ total: number }>(`SELECT count(*) AS total FROM clipboard_items WHERE ${inline}`)!
  if (total === 0) return onProgress(0, 0)
  const migrate = async () => {
    for (let done = 0; ;) {
      await nextTurn()
      if (!store.db.open) return
      const ids = store.all<{ id: string }>(`SELECT id FROM clipboard_items WHERE ${inline} LIMIT ${MIGRATION_BATCH}`)
      let moved = 0
      for (const { id } of ids) {
        const thumbnail = await missingThumbnail(store, id)
        if (!store.db.open) return
        if (offloadImageToDisk(store, id, thumbnail)) moved++
      }
      done += moved
      onProgress(done, total)
      if (ids.length > 0 && moved === 0)
        return console.warn(`[image-migration] stalled with ${ids.length} unmigrated inline image(s)`)
      if (ids.length < MIGRATION_BATCH) return
    }
  }
  migrate().catch((error: Error) => console.warn(`[image-migration] paused: ${error.message}`))
}

async function missingThumbnail(store: Store, id: string): Promise<string | null> {
  const row = clipRow(store, id)
  if (!row || typeof parseMetadata(store, row.metadata).thumbnail === 'string') return null
  const picture = dataUrlBytes(contentOf(store, row.id))
  return picture && makeCardThumbnail(picture)
}
