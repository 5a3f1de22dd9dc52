import { CLIP_FLAGS, type ClipboardItem, type ClipFlags, type ItemMetadata } from '../../../packages/shared/clip.ts'
import {
  readClipDocument,
  withoutLocalMetadata,
  type CloudClipboardDocument,
} from '../../../packages/shared/cloud-clip-document.ts'
import { getDeviceId, getDeviceName } from '../../core/device-identity.ts'
import { E2eeLockedWriteError } from '../../crypto/blocked-writes.ts'
import { buildE2eeCloudClipboardDocument } from '../../crypto/cloud-documents.ts'
import { normalizeE2eeKeyId } from '../../crypto/envelopes.ts'
import { readKeyId } from '../../crypto/keywrap.ts'
import { SERVER_TIME, type CloudDocuments, type CloudFields } from '../../cloud/cloud.ts'
import type { SyncContext } from '../sync-context.ts'
import { flagsOnAllDevices, type News } from '../which-change-wins.ts'

export const clipsOf = (userId: string) => `users/${userId}/clipboard`

/** The documents of one content. Deleting, restoring and purging act on all of them. */
export async function findClipDocuments(
  documents: CloudDocuments,
  userId: string,
  hash: string,
  limit?: number,
): Promise<CloudClipboardDocument[]> {
  const found = await documents.query({ collection: clipsOf(userId), where: [['hash', '==', hash]], limit })
  return found.map((document) => readClipDocument(document))
}

interface Written {
  /** The id that the account has for the content; the clip's own may differ. */
  clipId: string
  /** When the content was last really copied. */
  contentEventAt: number
  content: string
  /** What the document says of it stays where this is missing. */
  storagePath?: string | null
  metadata?: ItemMetadata
}

/** A clip as its document holds it, still readable and without its flags. */
export function clipFields(
  clip: ClipboardItem,
  { clipId, contentEventAt, content, storagePath, metadata = clip.metadata }: Written,
) {
  const { type, preview, title, sourceApp, hash, createdAt, updatedAt } = clip
  return {
    id: clipId,
    type,
    content,
    preview,
    title,
    metadata: { ...withoutLocalMetadata(metadata), contentEventAt },
    sourceApp,
    hash,
    deviceId: getDeviceId(),
    deviceName: getDeviceName(),
    createdAt,
    updatedAt,
    contentEventAt,
    storagePath,
  }
}

/** What the account lacks of a clip's pin and favourite, with the names of the changes that it hears of by that. */
export function flagFields(here: ClipFlags, there: CloudClipboardDocument | undefined, news: News): CloudFields {
  const flags = flagsOnAllDevices(here, there, news)
  const lacking = CLIP_FLAGS.filter((flag) => flags[flag] !== (there?.[flag] ?? false))
  return {
    ...Object.fromEntries(lacking.map((flag) => [flag, flags[flag]])),
    ...(Object.keys(news.flags).length > 0 && { flagChanges: { [getDeviceId()]: news.flags } }),
  }
}

/** The account's sync key, where this device holds it. */
export const keyFor = ({ held }: SyncContext, userId: string) => (held.owner === userId ? held.key : null)

/** Under which key this device seals now; null when it writes readable texts. */
export const heldKeyId = (context: SyncContext, userId: string): string | null =>
  keyFor(context, userId) && normalizeE2eeKeyId(context.held.keyId)

export const needsKey = (context: SyncContext, userId: string): boolean =>
  !keyFor(context, userId) && context.encryption.accountRequiresEncryption(userId)

/** The document in the form that the account demands; nothing readable reaches one that is encrypted. */
export function sealClip(context: SyncContext, userId: string, fields: ReturnType<typeof clipFields>): CloudFields {
  const key = keyFor(context, userId)
  if (key) return buildE2eeCloudClipboardDocument(fields, key, context.held.keyId)
  if (needsKey(context, userId)) throw new E2eeLockedWriteError()
  // A file's document may bear the key of an earlier, sealed one.
  return { ...fields, enc: null, ...(fields.type === 'file' && { e2eeKeyId: null }) }
}

/**
 * Adds to a clip's document. One that another device deletes at this moment stays deleted. Rejects when another device has
 * changed the account's encryption since the fields were made: they would lie there readable, or nobody could open them.
 */
export const mergeClipboardDoc = (
  documents: CloudDocuments,
  userId: string,
  clipId: string,
  fields: CloudFields,
): Promise<void> =>
  documents.transaction(async (transaction) => {
    const keyId = fields.enc ? fields.e2eeKeyId : null
    if ((await readKeyId(transaction, userId)) !== keyId) throw new E2eeLockedWriteError()
    const path = `${clipsOf(userId)}/${clipId}`
    transaction.write({ kind: 'merge', path, fields: { ...fields, syncedAt: SERVER_TIME } })
  })
