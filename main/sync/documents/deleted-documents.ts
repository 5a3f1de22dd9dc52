import { readClipDocument, type CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { clipsOf, findClipDocuments } from './clip-documents.ts'
import {
  SERVER_TIME,
  type CloudDocument,
  type CloudDocuments,
  type CloudFields,
  type CloudQuery,
} from '../../cloud/cloud.ts'

const PAGE = 300

export const isDeleted = ({ deletedAt }: CloudClipboardDocument) => deletedAt !== null

/** What stays of a deleted clip's document once its content is erased. */
export const markOfDeletion = ({
  id,
  hash,
  deletedAt,
  use,
  usedAt,
  flagChanges,
}: CloudClipboardDocument): CloudFields => ({
  id,
  hash,
  deviceId: getDeviceId(),
  deletedAt,
  use,
  usedAt,
  flagChanges,
  updatedAt: deletedAt,
  syncedAt: SERVER_TIME,
})

export const deletedClips = (userId: string, limit: number): CloudQuery => ({
  collection: clipsOf(userId),
  where: [['deletedAt', '>', 0]],
  orderBy: ['deletedAt', 'desc'],
  limit,
})

/** Documents in Recently Deleted, the one deleted last first, some at a time: they can be a whole history. */
export async function* deletedPages(documents: CloudDocuments, userId: string): AsyncGenerator<CloudDocument[]> {
  for (let startAfter: CloudDocument | undefined; ;) {
    const page = await documents.query({ ...deletedClips(userId, PAGE), startAfter })
    if (page.length > 0) yield page
    if (page.length < PAGE) return
    startAfter = page.at(-1)
  }
}

/**
 * The documents of one clip: all that have its content. Different pictures of older versions share a look-alike key: it says
 * nothing of other documents.
 */
export async function documentsOf(documents: CloudDocuments, userId: string, clipId: string, hash?: string | null) {
  const ofHash = async (wanted: string) => (isLookAlikeKey(wanted) ? [] : findClipDocuments(documents, userId, wanted))
  const known = hash ? await ofHash(hash) : []
  if (known.length > 0) return known
  const document = await documents.read(`${clipsOf(userId)}/${clipId}`)
  if (!document) return []
  const itself = readClipDocument(document)
  if (isUnproven(hash)) return [itself]
  const others = itself.hash && itself.hash !== hash ? await ofHash(itself.hash) : []
  return others.length > 0 ? others : [itself]
}
