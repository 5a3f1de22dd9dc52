/**
 * The encrypted form of what the cloud keeps. All that is readable goes into the map `enc`, each text as an envelope of
 * its own; where a clip came from goes into its metadata first.
 */
import { createHash } from 'node:crypto'
import type { ItemMetadata } from '../../packages/shared/clip.ts'
import type { CloudClipboardDocument, SealedClipTexts } from '../../packages/shared/cloud-clip-document.ts'
import {
  cloudClipboardHasLegacySensitiveEnvelope,
  hydrateCloudClipboardSensitiveFields,
  mergeSensitiveIntoCloudMetadata,
  scrubCloudClipboardEnvelope,
  scrubCloudCollectionEnvelope,
} from '../../packages/shared/cloud-envelope.ts'
import type { SmartCollectionRule } from '../../packages/shared/search-filters.ts'
import { computeClipHash } from '../core/content-hash.ts'
import type { SyncKey } from './encryption.ts'
import { encryptString, normalizeE2eeKeyId, openText } from './envelopes.ts'

type Sealed<Document, Texts> = Omit<Document, 'enc' | 'e2eeKeyId'> & { enc: Texts; e2eeKeyId: string }

type ReadableClip = Pick<
  CloudClipboardDocument,
  'hash' | 'content' | 'preview' | 'title' | 'metadata' | 'sourceApp' | 'deviceName'
>

/**
 * Sealed with a clip's metadata, it ties them to its content and its hash. Whoever keeps the sealed texts can open none, but
 * could put that of an older clip in the place of one: the other devices would paste it.
 */
export const bondOf = ({ hash, content }: Pick<ReadableClip, 'hash' | 'content'>): string =>
  createHash('sha256').update(`${hash}:`).update(content).digest('hex')

function sealedForm<Clip extends ReadableClip>(clip: Clip, enc: SealedClipTexts, keyId: string) {
  const blank = {
    ...clip,
    content: '',
    preview: '',
    title: '',
    metadata: {},
    enc,
    e2eeKeyId: normalizeE2eeKeyId(keyId),
  }
  return scrubCloudClipboardEnvelope(blank, clip.sourceApp) as Sealed<Clip, SealedClipTexts>
}

/** The clip as an encrypted account keeps it: nothing in it can be read but its kind, its hash and its times. */
export function buildE2eeCloudClipboardDocument<Clip extends ReadableClip>(clip: Clip, key: SyncKey, keyId: string) {
  const seal = (text: string) => encryptString(key, text)
  const metadata = JSON.stringify({ ...mergeSensitiveIntoCloudMetadata(clip.metadata, clip), bond: bondOf(clip) })
  const { content, preview, title } = clip
  return sealedForm(
    clip,
    { content: seal(content), preview: seal(preview), title: seal(title), metadata: seal(metadata) },
    keyId,
  )
}

/**
 * The encrypted form of a document that is stored in the clear, or that early versions sealed only half; null when it
 * needs nothing, or was sealed under a key that this one isn't.
 */
export function wrapClipboardDocForE2ee(clip: CloudClipboardDocument, key: SyncKey, keyId: string) {
  if (!clip.enc) return buildE2eeCloudClipboardDocument(clip, key, keyId)
  if (!cloudClipboardHasLegacySensitiveEnvelope(clip)) return null
  const sealedMetadata = openMetadata(key, clip.enc)
  if (!sealedMetadata) return null
  const metadata = mergeSensitiveIntoCloudMetadata({ ...sealedMetadata, ...clip.metadata }, clip)
  return sealedForm(clip, { ...clip.enc, metadata: encryptString(key, JSON.stringify(metadata)) }, keyId)
}

function parseRecord(text: string): ItemMetadata {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as ItemMetadata) : {}
  } catch {
    return {}
  }
}

/** Null when the envelope doesn't open; empty when there is none, or it holds no record. */
function openMetadata(key: SyncKey, enc: SealedClipTexts): ItemMetadata | null {
  const text = openText(key, enc.metadata)
  return text === null ? null : parseRecord(text)
}

/**
 * A clip of the cloud in plain form; null when this device cannot read it. Such a document is skipped: its ciphertext
 * must never be stored as if it were the clip.
 */
export function decryptCloudRow(clip: CloudClipboardDocument, key: SyncKey | null): CloudClipboardDocument | null {
  if (!clip.enc) return { ...clip, ...hydrateCloudClipboardSensitiveFields(clip) }
  const opened = key && openClipTexts(clip.enc, key)
  if (!opened) return null
  const { bond: _, ...metadata } = opened.metadata
  return { ...clip, ...opened, ...hydrateCloudClipboardSensitiveFields(clip, metadata), enc: null }
}

/** Whether the sealed content of a clip is its own. True also for one that this key does not open. */
export function isOfOnePiece({ enc, type, hash, createdAt }: CloudClipboardDocument, key: SyncKey): boolean {
  const opened = enc && openClipTexts(enc, key)
  if (!opened) return true
  const { content, metadata } = opened
  if (metadata.bond !== undefined) return metadata.bond === bondOf({ hash, content })
  // An older program has sealed it.
  const isText = type !== 'image' && type !== 'file' && content !== ''
  return !isText || [content, `${content}${createdAt}`].some((text) => computeClipHash(type, text) === hash)
}

type ClipTexts = Pick<CloudClipboardDocument, 'content' | 'preview' | 'title' | 'metadata'>

/** A clip that comes in is asked about several times, and opened once. */
const openedTexts = new WeakMap<SealedClipTexts, { key: SyncKey; texts: ClipTexts | null }>()

function openClipTexts(enc: SealedClipTexts, key: SyncKey): ClipTexts | null {
  const known = openedTexts.get(enc)
  if (known?.key === key) return known.texts
  const [content, preview, title] = [enc.content, enc.preview, enc.title].map((text) => openText(key, text))
  const metadata = openMetadata(key, enc)
  const isOpen = content != null && preview != null && title != null && metadata
  const texts = isOpen ? { content, preview, title, metadata } : null
  openedTexts.set(enc, { key, texts })
  return texts
}

export interface SealedSnippetTexts {
  trigger: string
  body: string
  name: string
}
interface ReadableSnippet {
  trigger: string
  body: string
  name?: string | null
}

/** The snippet as an encrypted account keeps it. */
export function wrapSnippetDocForE2ee<Snippet extends ReadableSnippet>(snippet: Snippet, key: SyncKey, keyId: string) {
  const { trigger, body, name } = snippet
  const enc: SealedSnippetTexts = {
    trigger: encryptString(key, trigger),
    body: encryptString(key, body),
    name: encryptString(key, name ?? ''),
  }
  const blank = { ...snippet, trigger: '', body: '', name: '', enc, e2eeKeyId: normalizeE2eeKeyId(keyId) }
  return blank as Sealed<Snippet, SealedSnippetTexts>
}

/** The texts of a sealed snippet; null when this device cannot read it: then it is skipped. */
export function openSnippetTexts(enc: SealedSnippetTexts, key: SyncKey | null): SealedSnippetTexts | null {
  const [trigger, body, name] = [enc.trigger, enc.body, enc.name].map((text) => key && openText(key, text))
  return trigger == null || body == null || name == null ? null : { trigger, body, name }
}

export interface SealedCollectionTexts {
  name: string
  /** Rules as JSON, "null" when there are none. */
  rules: string
}
interface ReadableCollection {
  name: string
  rules: SmartCollectionRule | null
  deviceName?: string
}

/** The collection as an encrypted account keeps it. */
export function wrapCollectionDocForE2ee<Collection extends ReadableCollection>(
  collection: Collection,
  key: SyncKey,
  keyId: string,
) {
  const enc: SealedCollectionTexts = {
    name: encryptString(key, collection.name),
    rules: encryptString(key, JSON.stringify(collection.rules ?? null)),
  }
  const blank = { ...scrubCloudCollectionEnvelope(collection), enc, e2eeKeyId: normalizeE2eeKeyId(keyId) }
  return blank as unknown as Sealed<Collection, SealedCollectionTexts>
}

/** A collection of the cloud in plain form; null when this device cannot read it: then it is skipped. */
export function decryptCloudCollectionDocument<
  Collection extends ReadableCollection & { enc?: SealedCollectionTexts | null },
>(collection: Collection, key: SyncKey | null): Collection | null {
  if (!collection.enc) return collection
  const name = key && openText(key, collection.enc.name)
  const rules = key && openText(key, collection.enc.rules)
  if (name === null || rules === null) return null
  return { ...collection, name: name || collection.name, rules: parseRules(rules, collection.rules), enc: null }
}

function parseRules(text: string, otherwise: SmartCollectionRule | null): SmartCollectionRule | null {
  if (!text) return null
  try {
    const rules: unknown = JSON.parse(text)
    return typeof rules === 'object' && !Array.isArray(rules) ? rules : otherwise
  } catch {
    return otherwise
  }
}
