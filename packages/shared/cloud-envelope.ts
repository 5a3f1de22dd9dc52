import type { ItemMetadata } from './clip.ts'
import { textOf } from './metadata-values.ts'

/**
 * The readable part of a cloud document. Where a clip came from tells much about its user, so these fields move into
 * the encrypted metadata.
 */

/** How sealed text begins. */
export const E2EE_PREFIX = 'e2e:v1:'

export type CaptureOrigin = 'screenshot' | 'clipboard'

/** What these rules read of a cloud clip document; all else in it passes through. */
export interface CloudClipEnvelope {
  sourceApp?: string | null
  deviceName?: string
  captureOrigin?: CaptureOrigin
  metadata?: ItemMetadata | null
}

interface SourceFields {
  sourceApp?: string | null
  deviceName?: string | null
}

const SCREENSHOT_SOURCES = ['screenshots', 'screen recordings']

export function inferCloudCaptureOrigin(sourceApp: string | null | undefined): CaptureOrigin | undefined {
  if (!sourceApp) return undefined
  return SCREENSHOT_SOURCES.includes(sourceApp.toLowerCase()) ? 'screenshot' : 'clipboard'
}

export function mergeSensitiveIntoCloudMetadata(
  metadata: ItemMetadata | null | undefined,
  { sourceApp, deviceName }: SourceFields,
): ItemMetadata {
  return {
    ...metadata,
    ...(sourceApp && { sourceApp }),
    ...(deviceName && { deviceName, syncedFrom: deviceName }),
  }
}

/** The document without its source; only whether it was a screenshot stays readable. */
export function scrubCloudClipboardEnvelope<Document extends CloudClipEnvelope>(
  doc: Document,
  sourceAppForOrigin?: string | null,
): Document {
  const { captureOrigin: _old, ...others } = doc
  const captureOrigin = inferCloudCaptureOrigin(sourceAppForOrigin ?? doc.sourceApp)
  return { ...others, sourceApp: null, deviceName: '', ...(captureOrigin && { captureOrigin }) } as Document
}

export function scrubCloudCollectionEnvelope<Document extends object>(
  doc: Document,
): Document & { name: string; rules: null; deviceName: string } {
  return { ...doc, name: '', rules: null, deviceName: '' }
}

/** Puts the source back that sealing moved; plain documents of older versions carry it in the open. */
export function hydrateCloudClipboardSensitiveFields(
  doc: CloudClipEnvelope,
  decryptedMetadata?: ItemMetadata | null,
): { sourceApp: string | null; deviceName: string; metadata: ItemMetadata } {
  const metadata = { ...(decryptedMetadata ?? doc.metadata) }
  return {
    metadata,
    sourceApp: textOf(metadata.sourceApp) || doc.sourceApp || null,
    deviceName: textOf(metadata.deviceName) || textOf(metadata.syncedFrom) || doc.deviceName || '',
  }
}

export function cloudClipboardHasLegacySensitiveEnvelope(doc: CloudClipEnvelope): boolean {
  return Boolean(doc.sourceApp || doc.deviceName)
}
