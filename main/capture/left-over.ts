/** What lies on the clipboard without having been copied: when the program starts, or since another one ended. */
import { join, relative, sep } from 'node:path'
import type { CapturedClip, ClipboardItem } from '../../packages/shared/clip.ts'
import { holdsShareLink } from '../../packages/shared/key-texts.ts'
import { dataUrlBytes } from '../core/pictures.ts'
import { isWithin } from '../core/safe-segment.ts'
import { appFolders } from '../../platform/folders.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { toPlainText } from './clipboard/html-text.ts'
import { storedPaths } from './files/file-clips.ts'

/** The text that a clip has on the clipboard beside its other flavours. */
function textFlavour(clip: Pick<ClipboardItem, 'type' | 'content' | 'metadata'>): string {
  if (clip.type === 'file') return storedPaths(clip).join('\n')
  if (clip.type !== 'image') return toPlainText(clip)
  if (clip.metadata.fromText) return clip.content
  return clip.metadata.svg ? String(dataUrlBytes(clip.content) ?? '') : ''
}

/** Other devices' copies may have come since, without ever being on this clipboard. */
export const LOOKED_BACK = 20

/** The clips that may have been on the clipboard last: the newest of all, and the newest that was copied here. */
export const lastOnClipboard = (newest: readonly ClipboardItem[], deviceId: string): ClipboardItem[] =>
  [newest[0], newest.find(({ metadata }) => metadata.deviceId === deviceId)].filter((clip) => clip !== undefined)

/** Flavours go with the program that offered them: often only the text stays. */
export function isRestOf(clip: CapturedClip, last: ClipboardItem): boolean {
  // Pasted from the copies that were kept of them, files have other paths than when they were copied.
  if (clip.type === 'file') return last.type === 'file' && storedPaths(clip).join('\n') === textFlavour(last)
  const text = clip.type === 'image' ? '' : toPlainText(clip).trim()
  return text !== '' && text === textFlavour(last).trim()
}

/** A large picture comes from another device made smaller, while its clip keeps the hash of the whole one. */
export const isPictureOf = (
  library: Pick<ClipboardDatabase, 'resolveImageContent'>,
  clip: CapturedClip,
  last: ClipboardItem,
): boolean => clip.type === 'image' && last.type === 'image' && library.resolveImageContent(last) === clip.content

/** In each of them, a clip's files lie in a folder that is named by the clip's id. */
const FOLDERS_OF_KEPT_FILES = ['vellumate-files', 'vellumate-assets/materialized', 'vellumate-assets']

/**
 * The id of the clip whose files these are, where they lie in the program's own folders: another device's, or a copy of one
 * that has gone. The program has put them on the clipboard itself.
 */
export function ownerOfKeptFiles(clip: CapturedClip): string | null {
  const [path] = clip.type === 'file' ? storedPaths(clip) : []
  if (!path) return null
  const folder = FOLDERS_OF_KEPT_FILES.map((name) => join(appFolders().data, name)).find((one) => isWithin(one, path))
  return folder ? relative(folder, path).split(sep)[0]! : null
}

/** A link that was made for somebody else: a clip would bring its key to the cloud. */
export const isShareLink = (clip: CapturedClip): boolean =>
  holdsShareLink(clip.content) && !/\s/.test(clip.content.trim())

/** Text expansion leaves the snippet on the clipboard, with what was typed behind its trigger. */
export const wasExpanded = (clip: CapturedClip, snippets: readonly { body: string }[]): boolean =>
  clip.type !== 'image' && snippets.some(({ body }) => body.trim() === clip.content.trim())

/** Plasma's clipboard marks so what it puts back when the program ends that offered a newer copy. */
export const wasPutBack = (formats: readonly string[]): boolean =>
  formats.includes('application/x-kde-onlyReplaceEmpty')
