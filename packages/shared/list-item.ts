import type { ClipboardItem, ClipboardListItem } from './clip.ts'

/** From this length on a text takes milliseconds to read and to open: it goes only where it is needed whole. */
export const LONG_TEXT = 200_000

/** A whole clip for a card: a picture's content, or megabytes of text, would travel to a page for nothing. */
export const toListItem = (clip: ClipboardItem): ClipboardListItem =>
  clip.type === 'image' || clip.content.length >= LONG_TEXT ? { ...clip, content: '' } : clip
