/**
 * What documents of the account may do on a device that holds its key. Whoever has the account without the key, the
 * service too, can only write readable ones. So do older programs: their clips go on arriving, and that is all.
 */
import type { CloudClipboardDocument } from '../../packages/shared/cloud-clip-document.ts'
import { clipContentEventAt } from '../../packages/shared/shelf-rules.ts'
import type { CaptureRules } from '../../packages/shared/website-rules.ts'
import type { SyncKey } from './encryption.ts'
import { decryptCloudRow, isOfOnePiece } from './cloud-documents.ts'
import { encryptString, isE2eePayload, openText } from './envelopes.ts'

/** Whether the texts were sealed, this one at least, and none was put between them in the clear. */
export function isSealed<Texts extends object>(enc: Texts | null | undefined, needed: keyof Texts): boolean {
  return !!enc && isE2eePayload(enc[needed]) && Object.values(enc).every((text) => text === '' || isE2eePayload(text))
}

/** Whether somebody with the key has written this very clip; true where there is no key to tell by. */
export const isGenuine = (key: SyncKey | null, clip: CloudClipboardDocument): boolean =>
  !key || (isSealed(clip.enc, 'metadata') && isOfOnePiece(clip, key))

/**
 * "full": the clip joins what is here, and may go on the clipboard. "listed": it becomes one of its own on this device, and
 * only the user puts it on the clipboard. "ignored": it would change a clip that is here, live or in Recently Deleted.
 */
export function reachOfClip(clip: { isProven: boolean; isHere: boolean }): 'full' | 'listed' | 'ignored' {
  if (clip.isProven) return 'full'
  return clip.isHere ? 'ignored' : 'listed'
}

/** Whether somebody with the key has said so; true where there is no key to tell by. */
const isSaid = (key: SyncKey | null, facts: string, proof: unknown): boolean =>
  !key || (isE2eePayload(proof) && openText(key, proof) === facts)

/** Says with the key that a clip was erased on purpose: other devices erase it for good only then. */
const factsOfErasure = (erased: string, erasedAt: number) => JSON.stringify({ erased, erasedAt })
export const sealErasure = (key: SyncKey, hash: string, erasedAt: number) => ({
  content: '',
  preview: '',
  title: '',
  metadata: encryptString(key, factsOfErasure(hash, erasedAt)),
})
export const mayErase = (key: SyncKey | null, { hash, erasedAt, enc }: CloudClipboardDocument): boolean =>
  isSaid(key, factsOfErasure(hash, erasedAt), enc?.metadata)

interface CopyEvent {
  eventId: string
  clipId: string
  hash: string
  capturedAt: number
}
const factsOf = ({ eventId, clipId, hash, capturedAt }: CopyEvent) =>
  JSON.stringify([eventId, clipId, hash, capturedAt])

/** Says with the key that the user has copied a clip on another device just now. */
export const sealCopyEvent = (key: SyncKey, event: CopyEvent): string => encryptString(key, factsOf(event))
export const isCopyEventMeant = (key: SyncKey | null, event: CopyEvent, proof: unknown): boolean =>
  isSaid(key, factsOf(event), proof)

/** Says with the key which of the account's events it is: told again later, it is known to be an old one. */
const placeOf = ({ eventId, seq }: { eventId: string; seq: number }) => JSON.stringify([eventId, seq])
export const sealPlaceOfEvent = (key: SyncKey, event: { eventId: string; seq: number }): string =>
  encryptString(key, placeOf(event))
export const isPlaceOfEventMeant = (
  key: SyncKey,
  { placeProof, ...event }: { eventId: string; seq: number; placeProof: unknown },
): boolean => isSaid(key, placeOf(event), placeProof)

/** Says with the key which websites' copies the user wants; the number tells the rules from earlier ones. */
const rulesOf = ({ websiteCaptureMode, blockedWebsites, allowedWebsites }: CaptureRules, version: number) =>
  JSON.stringify([version, websiteCaptureMode, blockedWebsites, allowedWebsites])
export const sealRules = (key: SyncKey, rules: CaptureRules, version: number): string =>
  encryptString(key, rulesOf(rules, version))
export const areRulesMeant = (key: SyncKey, rules: CaptureRules, version: number, proof: unknown): boolean =>
  isSaid(key, rulesOf(rules, version), proof)

/**
 * When the account's document says that its clip was last copied; 0 where nobody with the key says so. The time beside the
 * sealed one can be changed without the key: sealed by a device that believed it, it would bring any clip that somebody
 * else chose to the user's clipboards.
 */
export function copyTimeThere(key: SyncKey | null, clip: CloudClipboardDocument): number {
  if (!key) return clipContentEventAt(clip.createdAt, clip.contentEventAt)
  return isGenuine(key, clip) ? Number(decryptCloudRow(clip, key)?.metadata.contentEventAt) || 0 : 0
}

/** The same for a clip that has just come: readable ones are known by their hash. */
export const provenCopyTime = (key: SyncKey | null, clip: CloudClipboardDocument): number =>
  key && clip.enc ? copyTimeThere(key, clip) : Infinity
