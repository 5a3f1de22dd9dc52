/** Several clips as one thing to paste: files when all of them are files or pictures, else one rich text. */
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { tellLeftBehind } from '../../../packages/shared/files-left-behind.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { extractAllImgSrcs, isDataUrl, replaceElements, toPlainText } from '../../capture/clipboard/html-text.ts'
import { isImageFilePath } from '../../capture/files/file-clips.ts'
import { inlineHtmlImages } from '../../capture/clipboard/remote-images.ts'
import { withKeptPictures } from '../../capture/files/pictures-in-text.ts'
import {
  clipImageDataUrl,
  compactImagesToHtml,
  imageClipToTempFile,
  imgTagsHtml,
} from '../../capture/clipboard/clip-pictures.ts'
import { type WritableClip, writeFilePaths, writeRich } from '../../capture/clipboard/write-clipboard.ts'
import { getSettings } from '../../core/settings-store.ts'
import { StorageSkippedError } from '../../cloud/sync-errors.ts'
import type { CoreServices } from '../../services/core-services.ts'

interface GatherDeps extends Pick<CoreServices, 'library' | 'clipboard' | 'syncEngine'> {
  notifySkip(message: string): void
}

interface Part {
  text?: string
  html: string
}

const NOTHING = { ok: false, error: 'Selected clips have no vellumate content' } as const

const escapeHtml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
/** HTML joins blanks that follow each other, or stand at the beginning of a line. */
const indented = (html: string) =>
  html.replace(/^[ \t]+| {2,}|\t+/gm, (blanks) => '&nbsp;'.repeat(blanks.replaceAll('\t', '    ').length))
const paragraph = (text: string) => `<p>${indented(escapeHtml(text)).replaceAll('\n', '<br>')}</p>`
/** In a paragraph, other programs would take the blanks of code for letters of another kind. */
const codeBlock = (code: string) => `<pre>${escapeHtml(code)}</pre>`

/** HTML as it was copied, without the document around it, standing by itself. */
function block(html: string): string {
  const fragment = /<!--StartFragment-->(.*)<!--EndFragment-->/s.exec(html)?.[1] ?? replaceElements(html, ['head'])
  const content = fragment.replace(/<(?:!doctype|\/?(?:html|body|meta))(?=[\s>])[^<>]*>/gi, '').trim()
  const isBlock = /^<(?:p|div|table|ul|ol|dl|pre|h[1-6]|blockquote|img)(?=[\s>])/i.test(content)
  return isBlock ? `<div>${content}</div>` : `<p>${content}</p>`
}
const isPictureUrl = (text: string) => /^\s*data:image\//i.test(text)

/** Whether a clip of several goes as a file or picture instead of as text. */
export function isBinaryPasteClip(item: WritableClip): boolean {
  if (item.type === 'image' || item.type === 'file') return true
  if (item.type !== 'html') return false
  const text = toPlainText(item)
  return (!text || isDataUrl(text)) && extractAllImgSrcs(item.content).length > 0
}

export const shouldWriteFileObjects = (pathCount: number, textClipCount: number): boolean =>
  pathCount > 0 && textClipCount === 0

const ATTACHMENT = /^📎\s+[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.\w+$/
const ATTACHMENT_TYPE = /\.(?:png|jpe?g|gif|webp|heic|bmp)$/i

/** Whether a text only names pictures that some chats attach in its place. */
export function isVellumateAttachPlaceholderText(text: string): boolean {
  const lines = text.split(/[\r\n]+/).flatMap((line) => line.trim() || [])
  return lines.length > 0 && lines.every((line) => ATTACHMENT.test(line) && ATTACHMENT_TYPE.test(line))
}

export const hasImageFileExtension = (path: string): boolean => /\.(?:png|jpe?g|gif|webp|tiff?|heic|bmp)$/i.test(path)

async function filesOfFileClip({ syncEngine, notifySkip }: GatherDeps, clip: ClipboardItem): Promise<string[]> {
  try {
    const paths = await syncEngine.materializeFileClip(clip)
    const lacks = tellLeftBehind(clip.metadata, paths.length)
    if (lacks) notifySkip(lacks)
    return paths
  } catch (error) {
    if (error instanceof StorageSkippedError) notifySkip(error.message)
    else console.warn('[pasteMany] a file clip has no files here:', (error as Error).message)
    return []
  }
}

/** The picture's own file, in full size where that can be had, else one made of what the clip holds. */
async function filesOf(deps: GatherDeps, clip: ClipboardItem): Promise<string[]> {
  if (clip.type === 'file') return filesOfFileClip(deps, clip)
  const { library, syncEngine } = deps
  const isSmall = clip.type === 'image' && Boolean(clip.metadata.storagePath)
  if (isSmall) await syncEngine.resolveFullResImage(clip)
  const picture = (isSmall && library.getItemsByIds([clip.id])[0]) || clip
  const path = await imageClipToTempFile({ ...picture, type: 'image', content: clipImageDataUrl(picture) ?? '' })
  if (path) return [path]
  console.warn('[pasteMany] a picture could not become a file')
  return []
}

const lastComponent = (path: string) => path.split(/[\\/]/).at(-1) || path

/** What the files of a clip are called; never empty. */
function fileClipNames({ content, metadata }: Pick<ClipboardItem, 'content' | 'metadata'>): string[] {
  const files: unknown = metadata.files
  if (Array.isArray(files) && files.length > 0)
    return files.map((file: { name?: unknown } | null) => (typeof file?.name === 'string' && file.name) || 'file')
  try {
    const paths: unknown = JSON.parse(content)
    if (Array.isArray(paths) && paths.length > 0) return paths.map((path) => lastComponent(String(path)))
  } catch {
    // No list of paths: the clip's files are elsewhere.
  }
  return ['file']
}

function namesPart(clip: ClipboardItem): Part | null {
  const names = fileClipNames(clip).filter((name) => !hasImageFileExtension(name))
  const text = names.map((name) => `📎 ${name}`).join('\n')
  return text ? { text, html: paragraph(text) } : null
}

async function htmlPart(clip: ClipboardItem): Promise<Part | null> {
  const text = toPlainText(clip)
  if (isVellumateAttachPlaceholderText(text)) return null
  return {
    ...(text && !isDataUrl(text) && { text }),
    html: block(await inlineHtmlImages(await withKeptPictures(clip))),
  }
}

/** How one clip appears in the rich text; `paths` are its files, undefined for a clip that stands for none. */
async function richPart(clip: ClipboardItem, paths: readonly string[] | undefined): Promise<Part | null> {
  if (clip.type === 'html') return htmlPart(clip)
  // A film or an archive would be read whole only to find that it is no picture.
  const pictures = await compactImagesToHtml((paths ?? []).filter(isImageFilePath))
  const names = clip.type === 'file' ? namesPart(clip) : null
  if (pictures) return { ...names, html: pictures + (names?.html ?? '') }
  if (clip.type === 'image') {
    const picture = clipImageDataUrl(clip)
    return picture ? { html: imgTagsHtml([picture]) } : null
  }
  if (clip.type === 'file') return names
  const text = toPlainText(clip)
  if (!text || isVellumateAttachPlaceholderText(text)) return null
  // A text that only looks like a picture's address to a machine goes as text like any other.
  if (isPictureUrl(text)) return { html: imgTagsHtml([text.trim()]) }
  const formatted = textOf(clip.metadata.html)
  if (formatted.trim()) return { text, html: block(formatted) }
  return { text, html: clip.type === 'code' ? codeBlock(text) : paragraph(text) }
}

/** Puts the clips on the clipboard as one item, in their order. */
export async function gatherClips(
  deps: GatherDeps,
  clips: readonly ClipboardItem[],
  separator: string,
): Promise<IpcResult<{ text: string; count: number }>> {
  const { clipboard } = deps
  const isText = (clip: ClipboardItem) => !isBinaryPasteClip(clip)
  const texts = clips.filter((clip) => isText(clip) && !isVellumateAttachPlaceholderText(toPlainText(clip)))

  const paths = new Set<string>()
  const filesByClip = new Map<ClipboardItem, string[]>()
  const isRepeat = new Set<ClipboardItem>()
  for (const clip of clips) {
    if (isText(clip)) continue
    const files = await filesOf(deps, clip)
    const added = files.filter((path) => !paths.has(path))
    for (const path of added) paths.add(path)
    filesByClip.set(clip, added)
    if (files.length > 0 && added.length === 0) isRepeat.add(clip)
  }

  if (shouldWriteFileObjects(paths.size, texts.length)) {
    await clipboard.runExclusively(async () => {
      await writeFilePaths(clipboard, [...paths])
      await clipboard.takeNote({ type: 'file', content: JSON.stringify([...paths]) })
    })
    return { ok: true, text: '', count: paths.size }
  }

  const parts: Part[] = []
  for (const clip of clips) {
    const part = isRepeat.has(clip) ? null : await richPart(clip, filesByClip.get(clip))
    if (part) parts.push(part)
  }
  const text = parts.flatMap((part) => part.text ?? []).join(separator === '\n' ? '\n\n' : separator)
  const html = parts.map((part) => part.html).join('')
  console.log(`[pasteMany] rich text: ${text.length} characters, ${html.length} of HTML`)
  if (!text.trim() && !html.trim()) return NOTHING
  await writeRich(
    clipboard,
    { text: text || ' ', html: html || text },
    { plainTextOnly: getSettings().pasteWithoutFormatting },
  )
  return { ok: true, text, count: clips.length }
}
