import type { ClipboardItem, ItemMetadata } from '../../../packages/shared/clip.ts'
import { resolveFileDisplayInfos } from '../../../packages/shared/file-display.ts'
import { imageExifSearchText } from '../../../packages/shared/image-exif.ts'
import { joinTexts, recordOf, textOf, textsOf } from '../../../packages/shared/metadata-values.ts'
import { otherNames } from './name-words.ts'
import { normalizeSourceApp } from './source-app-names.ts'
import { searchContextText } from './search-context.ts'

const MOST_SEARCHABLE = 3000
const MOST_BODY = 1500

type SearchableClip = Pick<ClipboardItem, 'type' | 'content' | 'title' | 'preview' | 'metadata'> &
  Partial<Pick<ClipboardItem, 'sourceApp'>>

/**
 * HTML with a space for every tag, up to `limit` characters. Walks once: a regular expression takes
 * quadratic time on a text of many "<" and no ">".
 */
function withoutTags(html: string, limit: number): string {
  let text = ''
  let at = 0
  while (at < html.length && text.length < limit) {
    const open = html.indexOf('<', at)
    const close = open < 0 ? -1 : html.indexOf('>', open)
    if (close < 0) {
      text += html.slice(at, at + limit)
      break
    }
    text += `${html.slice(at, open)} `
    at = close + 1
  }
  return text.slice(0, limit)
}

/** A link with letters and blanks in place of their codes, which would join the words behind them: "20Report". */
const readableLink = (url: string): string =>
  url.replace(/(?:%[2-9a-f][\da-f])+/gi, (codes) => {
    try {
      return decodeURIComponent(codes)
    } catch {
      return codes
    }
  })

/** The text that a clip consists of, as its reader sees it; empty for images and files. */
export function searchableBodyText(
  { type, content, metadata }: Pick<ClipboardItem, 'type' | 'content' | 'metadata'>,
  limit = Number.MAX_SAFE_INTEGER,
): string {
  if (type === 'image' || type === 'file') return ''
  if (type === 'url') return readableLink(content.slice(0, limit))
  if (type !== 'html') return content.slice(0, limit)
  if (typeof metadata.plainText === 'string') return metadata.plainText.slice(0, limit)
  return withoutTags(content, limit)
}

/** The names of a clip's files, and their extensions, each as one text. */
export function fileSearchText(metadata: ItemMetadata): { names: string; extensions: string } {
  const files = resolveFileDisplayInfos(metadata)
  return { names: joinTexts(files.map(({ name }) => name)), extensions: joinTexts(files.map(({ ext }) => ext)) }
}

function provenanceText(value: unknown): string {
  const provenance = recordOf(value)
  const [sender, recipient] = [recordOf(provenance.sender), recordOf(provenance.recipient)]
  const channel = textOf(provenance.channel)
  return joinTexts([
    textOf(sender.name),
    textOf(sender.email),
    textOf(recipient.name),
    textOf(recipient.email),
    textOf(provenance.subject),
    channel && `#${channel}`,
  ])
}

/** Everything that a clip can be found by, as one text. A sensitive clip is found by its title and preview alone. */
export function extractSearchableText(clip: SearchableClip): string {
  const { type, title, preview, metadata } = clip
  if (metadata.sensitive === true) return joinTexts([title, preview]).slice(0, MOST_SEARCHABLE)
  const body =
    type === 'file'
      ? joinTexts(resolveFileDisplayInfos(metadata).map(({ name, ext }) => `${name} ${ext}`.trim()))
      : searchableBodyText(clip, MOST_BODY)
  const text = joinTexts([
    title,
    preview,
    textOf(metadata.caption),
    textsOf(metadata.captionTags).join(' '),
    textOf(metadata.ocrText),
    provenanceText(metadata.provenance),
    searchContextText(metadata.searchContext),
    normalizeSourceApp(clip.sourceApp || textOf(metadata.sourceApp)),
    textOf(metadata.sourceWindowTitle),
    textOf(metadata.pageTitle),
    textOf(metadata.sourceLocation),
    textOf(metadata.sourceUrl),
    textOf(metadata.deviceName),
    textOf(metadata.devicePlatform),
    imageExifSearchText(metadata.imageExif),
    body.slice(0, MOST_BODY),
  ]).slice(0, MOST_SEARCHABLE)
  return joinTexts([text, ...new Set(otherNames(text))])
}
