import type { ClipboardItem, ItemMetadata, SearchContext, SearchContextFacets } from '../../../packages/shared/clip.ts'
import { cutText } from '../../../packages/shared/cut-text.ts'
import { imageExifSearchText, looksLikeScreenshotSource } from '../../../packages/shared/image-exif.ts'
import { joinTexts, recordOf, textOf, textsOf } from '../../../packages/shared/metadata-values.ts'
import { normalizeSourceApp } from './source-app-names.ts'

export const SEARCH_CONTEXT_VERSION = 1
const MOST_KEYWORDS = 24

/** What a context is built from: a clip that may still be on its way into the library. */
type ContextualClip = Pick<ClipboardItem, 'type' | 'preview' | 'metadata'> & Partial<Pick<ClipboardItem, 'sourceApp'>>

const PLATFORM_WORDS: Readonly<Record<string, string[]>> = {
  darwin: ['mac', 'macos'],
  win32: ['windows', 'pc'],
  ios: ['iphone', 'ipad'],
  android: ['android'],
}

function hostOf(url: string): string {
  try {
    return new URL(url).hostname.replace(/^www\./, '')
  } catch {
    return '' // Not every application reports a real address.
  }
}

interface Gist {
  intent?: string
  summary?: string
  topics?: string[]
  keywords?: string[]
}

/** What a clip is, in a few words, from its type and what its text was found to be. */
function gistOf({ type, preview, metadata }: ContextualClip, app: string | null): Gist {
  const provenance = recordOf(metadata.provenance)
  const sender = recordOf(provenance.sender)
  if (type === 'file') {
    const count = typeof metadata.count === 'number' ? metadata.count : 1
    const infos = Array.isArray(metadata.fileInfos) ? metadata.fileInfos.map(recordOf) : []
    return {
      intent: 'file-copy',
      summary: (count > 1 ? `${count} files copied` : 'File copied') + (app ? ` from ${app}` : ''),
      topics: infos.map(({ ext }) => textOf(ext).toUpperCase()),
      keywords: [textOf(metadata.sourceLocation), ...infos.map(({ name }) => textOf(name))],
    }
  }
  if (provenance.kind === 'email') {
    const subject = textOf(provenance.subject)
    const from = textOf(sender.name) || textOf(sender.email) || 'unknown sender'
    return {
      intent: 'email-thread',
      summary: `Email${subject ? `: ${subject}` : ''} from ${from}`,
      topics: ['email'],
    }
  }
  if (provenance.kind === 'chat') {
    const channel = textOf(provenance.channel)
    return { intent: 'chat-message', summary: channel ? `Chat in #${channel}` : 'Chat message', topics: ['chat'] }
  }
  if (provenance.kind === 'receipt')
    return { intent: 'invoice-receipt', summary: 'Receipt or invoice', topics: ['receipt', 'invoice'] }
  if (type === 'image') return { intent: 'image', summary: 'Image on clipboard' }
  if (type === 'url') return { intent: 'link', summary: textOf(metadata.pageTitle) || cutText(preview, 120) || 'Link' }
  if (provenance.kind === 'code') return { intent: 'code-snippet', summary: 'Code snippet', topics: ['code'] }
  return {}
}

const distinct = (texts: readonly string[]) => [...new Set(texts.filter(Boolean))]

/** What is known of a clip without reading it: where and on which device it was copied, and what it is. */
export function buildHeuristicSearchContext(clip: ContextualClip, now = Date.now()): SearchContext {
  const { metadata } = clip
  const app = normalizeSourceApp(clip.sourceApp || textOf(metadata.sourceApp))
  const exif = recordOf(metadata.imageExif)
  const provenance = recordOf(metadata.provenance)
  const sender = recordOf(provenance.sender)
  const platform = textOf(metadata.devicePlatform)
  const windowTitle = textOf(metadata.sourceWindowTitle)
  const isScreenshot = looksLikeScreenshotSource(app, windowTitle, textOf(exif.software))
  const gist = gistOf(clip, app)

  const topics = distinct([isScreenshot ? 'screenshot' : '', ...(gist.topics ?? [])])
  const keywords = distinct([
    app?.toLowerCase() ?? '',
    textOf(metadata.deviceName),
    platform,
    ...((Object.hasOwn(PLATFORM_WORDS, platform) && PLATFORM_WORDS[platform]) || []),
    imageExifSearchText(metadata.imageExif),
    textOf(exif.model),
    isScreenshot ? 'screenshot' : '',
    windowTitle,
    textOf(metadata.pageTitle),
    hostOf(textOf(metadata.sourceUrl)),
    textOf(sender.email),
    textOf(provenance.subject),
    textOf(provenance.channel) && `#${textOf(provenance.channel)}`,
    ...(gist.keywords ?? []),
  ]).slice(0, MOST_KEYWORDS)
  const people = textOf(sender.name)
  const facets: SearchContextFacets = { ...(people && { people: [people] }), ...(app && { apps: [app] }) }

  return {
    version: SEARCH_CONTEXT_VERSION,
    generatedAt: now,
    source: 'heuristic',
    ...(gist.summary && { summary: gist.summary }),
    ...(topics.length > 0 && { topics }),
    ...(keywords.length > 0 && { keywords }),
    ...(gist.intent && { intent: gist.intent }),
    ...(Object.keys(facets).length > 0 && { facets }),
  }
}

/** A clip's metadata with a context that fits the rest of it. What the cloud's model wrote stays. */
export function withSearchContext(clip: ContextualClip): ItemMetadata {
  const { searchContext } = clip.metadata
  if (recordOf(searchContext).source === 'cloud-ai') return clip.metadata
  const fitting = buildHeuristicSearchContext(clip)
  return saysTheSame(searchContext, fitting) ? clip.metadata : { ...clip.metadata, searchContext: fitting }
}

const saysTheSame = (stored: unknown, context: SearchContext) =>
  JSON.stringify({ ...recordOf(stored), generatedAt: context.generatedAt }) === JSON.stringify(context)

/** The words of a context that a search may match. */
export function searchContextText(context: unknown): string {
  const { summary, topics, keywords, intent, facets } = recordOf(context)
  const { people, organizations, locations, products, apps } = recordOf(facets)
  return joinTexts([
    textOf(summary),
    ...textsOf(topics),
    ...textsOf(keywords),
    textOf(intent),
    ...[people, organizations, locations, products, apps].flatMap(textsOf),
  ])
}

const FACETS = ['people', 'organizations', 'locations', 'dates', 'products', 'apps'] as const

function parseRecord(text: string): Record<string, unknown> | null {
  try {
    const parsed: unknown = JSON.parse(text)
    return typeof parsed === 'object' && parsed !== null && !Array.isArray(parsed)
      ? (parsed as Record<string, unknown>)
      : null
  } catch {
    return null // A model may answer in prose.
  }
}

/** Reads the context that the cloud model wrote; what it got wrong is left out. Null for a blank reply. */
export function parseEnrichResponse(
  raw: string,
  source: SearchContext['source'] = 'cloud-ai',
  now = Date.now(),
): SearchContext | null {
  const reply = raw.trim()
  if (!reply) return null
  const context: SearchContext = { version: SEARCH_CONTEXT_VERSION, generatedAt: now, source }
  const written = parseRecord(reply)
  if (!written) return { ...context, summary: cutText(reply, 200) }

  if (typeof written.summary === 'string') context.summary = cutText(written.summary, 200)
  if (Array.isArray(written.topics)) context.topics = textsOf(written.topics).slice(0, 12)
  if (Array.isArray(written.keywords)) context.keywords = textsOf(written.keywords).slice(0, MOST_KEYWORDS)
  if (typeof written.intent === 'string') context.intent = written.intent.slice(0, 64)
  if (typeof written.language === 'string') context.language = written.language.slice(0, 8)
  const facets = recordOf(written.facets)
  const kept = FACETS.map((name) => [name, textsOf(facets[name]).slice(0, 8)] as const)
  const filled = kept.filter(([, entries]) => entries.length > 0)
  if (filled.length > 0) context.facets = Object.fromEntries(filled)
  return context
}
