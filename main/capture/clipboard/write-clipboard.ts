import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import type { ClipboardFlavours } from '../../../platform/clipboard.ts'
import { asPng, dataUrlBytes } from '../../core/pictures.ts'
import { withKeptPictures } from '../files/pictures-in-text.ts'
import { extractImgDataUrl, getPlainText, isDataUrl, sanitizeHtml, stripHtmlTags, toPlainText } from './html-text.ts'
import { rememberLast } from './last-clipboard.ts'
import type { SharedClipboard, WrittenClip } from './shared-clipboard.ts'
import { writeFileObjects, type WrittenFiles } from './write-file-list.ts'
import { writeHtmlAndTextMac } from './write-rich-mac.ts'

/** A clip, or as much of one as can be pasted. */
export type WritableClip = Pick<ClipboardItem, 'type' | 'content'> & Partial<ClipboardItem>

export interface WriteOptions {
  plainTextOnly?: boolean
}

/** What was copied beside files. */
export interface Companion {
  text?: string
  html?: string
}

/** Makes the clipboard's present state known as the program's own write, so that capture leaves it alone. */
export async function primeFromClipboard(
  clipboard: SharedClipboard,
  { type, content, metadata }: WrittenClip,
): Promise<void> {
  await clipboard.takeNote({ type, content, metadata: { html: metadata?.html } })
}

/** The picture of a data URL as every program takes it; null when there is none. */
async function pngOf(dataUrl: string): Promise<Uint8Array | null> {
  const bytes = dataUrlBytes(dataUrl)
  return bytes && asPng(bytes)
}

async function writeImage({ port, tools }: SharedClipboard, { content, metadata }: WritableClip): Promise<boolean> {
  const isSvg = metadata?.svg || /^\s*data:image\/svg\+xml/i.test(content)
  // Copied as a text, it can be pasted as one too.
  const written = metadata?.fromBase64 ? content.slice(content.indexOf(',') + 1) : content
  const source = dataUrlBytes(content)
  if (!isSvg) {
    const image = source && (await asPng(source))
    const text = source && metadata?.fromText ? { text: written } : {}
    if (image || 'text' in text) await port.write({ ...text, ...(image && { image }) })
    return image !== null || 'text' in text
  }
  if (!source) return false
  const text = metadata?.fromText ? written : source.toString('utf8')
  const raw = { 'image/svg+xml': source }
  if (tools.platform === 'linux') await port.write({ text, raw })
  else {
    await port.write({ text })
    await port.write({ raw }).catch(() => {}) // The source is there as text anyway.
  }
  return true
}

/** HTML that is no more than an inline picture goes as that picture: hardly any program pastes it otherwise. */
async function htmlFlavours(clip: WritableClip): Promise<ClipboardFlavours> {
  const { content, metadata } = clip
  const plain = textOf(metadata?.plainText)
  const picture = !plain.trim() || isDataUrl(plain) ? extractImgDataUrl(content) : null
  const image = picture && (await pngOf(picture))
  if (image) return { image }
  return { html: await withKeptPictures(clip), ...(plain && !isDataUrl(plain) && { text: plain }) }
}

function pathsOf({ type, content }: WritableClip): string[] {
  if (type !== 'file' || !content) return []
  const paths: unknown = JSON.parse(content)
  if (!Array.isArray(paths)) throw new Error('The clip names no files')
  return paths.map(String)
}

async function writeFileClip(
  clipboard: SharedClipboard,
  { metadata = {} }: WritableClip,
  paths: readonly string[],
  options: WriteOptions,
): Promise<boolean> {
  const companion = { text: textOf(metadata.companionPlainText), html: textOf(metadata.companionHtml) }
  return (await writeFilePathsWithCompanion(clipboard, paths, companion, options)) !== 'nothing'
}

async function writeFlavours(
  clipboard: SharedClipboard,
  clip: WritableClip,
  paths: readonly string[],
  options: WriteOptions,
): Promise<boolean> {
  const { port } = clipboard
  if (clip.type === 'image') return writeImage(clipboard, clip)
  if (clip.type === 'file') return clip.content ? writeFileClip(clipboard, clip, paths, options) : false
  if (options.plainTextOnly) await port.write({ text: getPlainText(clip) })
  else if (clip.type === 'html') await port.write(await htmlFlavours(clip))
  else {
    const html = textOf(clip.metadata?.html)
    await port.write({ text: clip.content, ...(html.trim() && { html }) })
  }
  return true
}

/**
 * Puts a clip on the clipboard in the flavours in which it was copied. Returns false when it holds nothing that could be
 * written, such as a damaged picture: the clipboard is then as it was.
 */
export function writeToClipboard(
  clipboard: SharedClipboard,
  clip: WritableClip,
  options: WriteOptions = {},
): Promise<boolean> {
  return clipboard.runExclusively(async () => {
    const paths = pathsOf(clip)
    rememberLast(clip, { isThere: false })
    const written = await writeFlavours(clipboard, clip, paths, options).catch((error: Error) => {
      // On a busy desktop it may still arrive, and must not come back as a copy of the user's.
      clipboard.seen.rememberLastClip(clip, 'ours')
      throw error
    })
    // Otherwise the clipboard may hold a copy of the user's that capture has yet to see.
    if (written) await primeFromClipboard(clipboard, clip)
    return written
  })
}

/** The document that programs expect around HTML on the clipboard. */
export function wrapClipboardHtml(fragment: string): string {
  const html = fragment.trim()
  if (!html || /<html[\s>]/i.test(html)) return html
  const marked = /StartFragment/i.test(html) ? html : `<!--StartFragment-->${html}<!--EndFragment-->`
  return `<html><head><meta charset="utf-8"></head><body>${marked}</body></html>`
}

async function writeRichFlavours({ port, tools }: SharedClipboard, text: string, html: string): Promise<void> {
  const wrapped = wrapClipboardHtml(html)
  if (await writeHtmlAndTextMac(wrapped, text, tools)) return
  // With a text beside it, programs paste that and leave the pictures out. On Linux they prefer HTML where they know it,
  // and those that don't would paste nothing.
  const isTextInTheWay = tools.platform !== 'linux' || !text.trim()
  if (/<img\s/i.test(html) && isTextInTheWay) {
    try {
      await port.write({ raw: { 'text/html': Buffer.from(wrapped) } })
      return
    } catch (error) {
      console.warn('[writeRich] pictures are written with their text:', (error as Error).message)
    }
  }
  await port.write({ text, html: wrapped })
}

/** Writes HTML and text as one item. */
export function writeRich(
  clipboard: SharedClipboard,
  { text, html }: { text: string; html: string },
  { plainTextOnly }: WriteOptions = {},
): Promise<void> {
  return clipboard.runExclusively(async () => {
    if (plainTextOnly || !html.trim()) await clipboard.port.write({ text })
    else await writeRichFlavours(clipboard, text, html)
    await primeFromClipboard(clipboard, { type: 'html', content: text })
  })
}

/** Writes files, or without any what was copied beside them. The caller marks files as the program's own write. */
export function writeFilePathsWithCompanion(
  clipboard: SharedClipboard,
  paths: readonly string[],
  { text = '', html = '' }: Companion,
  options: WriteOptions = {},
): Promise<WrittenFiles> {
  return clipboard.runExclusively(async () => {
    if (paths.length === 0) {
      if (!text && !html) return 'nothing'
      await writeRich(clipboard, { text, html: html || text }, options)
      return 'text'
    }
    if (!options.plainTextOnly || !text) return writeFileObjects(clipboard, paths)
    await clipboard.port.write({ text })
    await primeFromClipboard(clipboard, { type: 'text', content: text })
    return 'text'
  })
}

/** Writes files. Never rejects; returns whether other programs will paste files or only their paths. */
export const writeFilePaths = (clipboard: SharedClipboard, paths: readonly string[]): Promise<WrittenFiles> =>
  writeFilePathsWithCompanion(clipboard, paths, {})

/**
 * The clip without formatting, or with "clean" one of HTML without fonts and colours. Pictures and files have no
 * formatting: they stay what they are, and have no text.
 */
export function formatItem(item: WritableClip, action: string): { item: WritableClip; text: string } {
  if (item.type === 'image' || item.type === 'file') return { item, text: '' }
  const html = item.type === 'html' ? item.content : textOf(item.metadata?.html)
  if (action !== 'clean' || !html.trim()) {
    const text = toPlainText(item)
    return { item: { type: 'text', content: text }, text }
  }
  const content = sanitizeHtml(html)
  const text = (item.type === 'html' ? textOf(item.metadata?.plainText) : item.content) || stripHtmlTags(content)
  const { localAssets } = item.metadata ?? {}
  return { item: { type: 'html', content, metadata: { plainText: text, localAssets } }, text }
}
