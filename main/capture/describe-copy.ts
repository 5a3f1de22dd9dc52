import type { CapturedClip, ItemMetadata } from '../../packages/shared/clip.ts'
import { detectColor } from '../../packages/shared/colors.ts'
import { detectEntities, entityKindList } from '../../packages/shared/entities.ts'
import { holdsRecoveryCode } from '../../packages/shared/key-texts.ts'
import type { PlatformId } from '../../packages/shared/platform-id.ts'
import { detectProvenance } from '../../packages/shared/provenance.ts'
import { looksSensitive, MAX_TEXT_SCAN } from '../../packages/shared/sensitive-content.ts'
import { getDeviceId, getDeviceName } from '../core/device-identity.ts'
import { startingTransfers } from './file-transfers.ts'
import { getPlainText } from './clipboard/html-text.ts'
import { summarizeClipboardFormats } from './clipboard/read-clipboard.ts'

const isText = ({ type }: CapturedClip): boolean => type !== 'image' && type !== 'file'

/** Without detection only a recovery code counts: it opens all that the account has. */
export function isSensitiveCopy(clip: CapturedClip, formats: readonly string[], detects: boolean): boolean {
  if (!isText(clip)) return false
  const text = getPlainText(clip)
  const html = clip.type === 'html' ? clip.content : clip.metadata.html
  return detects ? looksSensitive(text, { html, formats }) : holdsRecoveryCode(text.slice(0, MAX_TEXT_SCAN))
}

/** What a clip's text tells by itself. */
export function analyseText(clip: CapturedClip): ItemMetadata {
  if (!isText(clip)) return {}
  const text = getPlainText(clip)
  const entities = detectEntities(text)
  const color = clip.type === 'text' || clip.type === 'code' ? detectColor(text) : null
  const provenance = detectProvenance(text)
  const entityKinds = entityKindList(entities, color)
  return {
    ...(entities && { entities }),
    ...(color && { color }),
    ...(entityKinds.length > 0 && { entityKinds }),
    ...(provenance && { provenance }),
  }
}

/** On which device a clip was made. */
export const thisDevice = (platform: NodeJS.Platform): ItemMetadata => ({
  deviceId: getDeviceId(),
  deviceName: getDeviceName(),
  devicePlatform: platform as PlatformId,
})

/** All that is known of a copy when it is stored. */
export function describeCopy(
  clip: CapturedClip,
  formats: readonly string[],
  sensitive: boolean,
  platform: NodeJS.Platform,
  found = analyseText(clip),
): ItemMetadata {
  const labels = summarizeClipboardFormats(formats)
  return {
    ...clip.metadata,
    ...found,
    ...(labels.length > 1 && { clipboardFormats: labels }),
    ...thisDevice(platform),
    ...(sensitive && { sensitive }),
    ...(clip.type === 'file' && { fileTransfers: startingTransfers(clip.metadata.paths ?? []) }),
  }
}
