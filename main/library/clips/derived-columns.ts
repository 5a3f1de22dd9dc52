import type { ClipType, ItemMetadata } from '../../../packages/shared/clip.ts'
import { clipMatchesVideoCollection } from '../../../packages/shared/clip-media.ts'
import { entityKindsColumn } from '../../../packages/shared/entities.ts'
import { recordOf, textOf } from '../../../packages/shared/metadata-values.ts'
import { extractSearchableText } from './searchable-text.ts'
import type { ClipTexts } from '../store/sensitive-texts.ts'

/** A picture, or copied files with pictures among them. */
export const computeIsImage = (type: ClipType, metadata: ItemMetadata): boolean =>
  type === 'image' || (type === 'file' && !!metadata.isImageFiles)

/** A video file, or a link to a video. */
export const computeIsVideo = (
  type: ClipType,
  content: string,
  title: string,
  preview: string,
  metadata: ItemMetadata,
): boolean => clipMatchesVideoCollection({ type, content, title, preview, metadata })

/** What a search finds a clip by beside its title and preview, which the full-text index holds on their own. */
export function buildSearchText(type: ClipType, content: string, metadata: ItemMetadata) {
  return {
    text: extractSearchableText({ type, content, title: '', preview: '', metadata, sourceApp: null }),
    captioned: !!(metadata.caption || metadata.captionTags),
  }
}

export function computeEntityKinds(metadata: ItemMetadata): string {
  const { entityKinds } = metadata
  if (Array.isArray(entityKinds) && entityKinds.length > 0) return `,${entityKinds.join(',')},`
  return entityKindsColumn(metadata.entities ?? null, metadata.color ?? null)
}

const computeClipKind = (metadata: ItemMetadata): string => textOf(recordOf(metadata.provenance).kind)

/** What searches and filters read in place of the sealed columns; rebuilt whenever the metadata changes. */
export function searchColumns(type: ClipType, content: string, metadata: ItemMetadata) {
  const { text, captioned } = buildSearchText(type, type === 'image' ? '' : content, metadata)
  return {
    search_text: text,
    is_captioned: captioned ? 1 : 0,
    search_index_version: 1,
    entity_kinds: computeEntityKinds(metadata),
    clip_kind: computeClipKind(metadata),
  }
}

export const mediaColumns = (type: ClipType, content: string, texts: ClipTexts, metadata: ItemMetadata) => ({
  is_image: computeIsImage(type, metadata) ? 1 : 0,
  is_video: computeIsVideo(type, content, texts.title, texts.preview, metadata) ? 1 : 0,
})

export const deviceColumns = (metadata: ItemMetadata) => ({
  device_id: textOf(metadata.deviceId),
  device_platform: textOf(metadata.devicePlatform),
})
