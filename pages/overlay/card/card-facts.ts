import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import {
  clipLinkUrl,
  clipVisualThumbnail,
  isPlayableVideoClip,
  isVectorPicture,
} from '../../../packages/shared/clip-media.ts'
import { resolveUrlCardTitle } from '../../../packages/shared/page-titles.ts'
import { isCaptureGhost } from '../../store/capture-placeholder.ts'
import { isPreviewDuplicateOfTitle } from './card-texts.ts'
import { looksLikeHtmlDoc, stripHtmlForDisplay } from './html-text.ts'
import { fileTypeLabel } from './file-facts.ts'

/** More than the largest card has room for. */
const CARD_CODE_LENGTH = 600
/** The same with its markup. Previews from other devices may be of any length. */
const CARD_MARKUP_LENGTH = 5000

const capitalised = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

/** The clip's type in the words of its card. */
export function clipTypeLabel(item: ClipboardListItem): string {
  if (isCaptureGhost(item)) return 'copying'
  if (item.metadata.color) return 'color'
  return item.type === 'file' ? fileTypeLabel(item.metadata) : item.type
}

/** What the text of a clip is, where that says more than its type. */
export function clipKindLabel({ type, metadata }: ClipboardListItem): string | null {
  const kind = metadata.provenance?.kind
  return kind && kind !== 'text' && kind !== type ? capitalised(kind) : null
}

/** The clip's picture is still on its way. */
export function isPicturePending(item: ClipboardListItem): boolean {
  const { pendingImageSrcs, pendingImageError, thumbnail } = item.metadata
  if (isCaptureGhost(item) || (Array.isArray(pendingImageSrcs) && pendingImageSrcs.length > 0)) return true
  return item.type === 'image' && !thumbnail && !item.content && !pendingImageError
}

/** What stands in the middle of a card. */
type CardBodyKind = 'video' | 'picture' | 'waiting' | 'file' | 'color' | 'text'

export interface CardFacts {
  body: CardBodyKind
  picture: string | null
  /** What a picture that only stands for the clip is the picture of. */
  caption: string | null
  /** Null when the text below says the same. */
  title: string | null
  /** Null when the card shows none. */
  text: string | null
  isCode: boolean
  address: string | null
}

function titleOf(item: ClipboardListItem): string {
  const { type, title, metadata, sourceApp } = item
  const link = type === 'url' && clipLinkUrl(item)
  if (link) return resolveUrlCardTitle(link, title, { ...metadata, sourceApp: sourceApp ?? undefined })
  return (type === 'file' && metadata.mediaTitle) || title
}

function textOf(item: ClipboardListItem): string | null {
  // A preview is one line, and code is only code with its lines. Empty ones would waste the little room.
  if (item.type === 'code') return item.content.slice(0, CARD_CODE_LENGTH).replace(/\n\s*\n/g, '\n') || item.preview
  const text = item.preview.slice(0, CARD_MARKUP_LENGTH)
  return (looksLikeHtmlDoc(text) ? stripHtmlForDisplay(text) : text) || null
}

/** Decides what a card shows of its clip. */
export function cardFacts(item: ClipboardListItem): CardFacts {
  const { type, metadata, content } = item
  const isPending = isPicturePending(item)
  const ownPicture = type === 'image' && !isVectorPicture(content) && content
  const picture = isPending ? null : clipVisualThumbnail(item) || ownPicture || null
  const isVideo = isPlayableVideoClip(item)
  const hasText = type !== 'image' && type !== 'file' && !metadata.color && !isVideo
  const body = picture
    ? isVideo
      ? 'video'
      : 'picture'
    : isPending || type === 'image'
      ? 'waiting'
      : type === 'file'
        ? 'file'
        : metadata.color
          ? 'color'
          : 'text'
  return {
    body,
    picture,
    caption: type === 'file' || type === 'url' ? titleOf(item) : null,
    title: body === 'text' && !isPreviewDuplicateOfTitle(item.title, item.preview) ? titleOf(item) : null,
    text: hasText ? textOf(item) : null,
    isCode: type === 'code',
    // The button for it would read it out.
    address: (metadata.sensitive !== true && metadata.entities?.addresses?.[0]) || null,
  }
}
