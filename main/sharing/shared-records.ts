/** What other accounts have written, checked and cleaned where it enters. */
import type {
  SharedClip,
  SharedCollectionMember,
  SharedMembership,
  SharePerson,
} from '../../packages/shared/cloud-clips.ts'
import { cutText } from '../../packages/shared/cut-text.ts'
import { isTime } from '../../packages/shared/metadata-values.ts'
import { sanitizeHtml } from '../capture/clipboard/html-text.ts'
import type { CloudDocument } from '../cloud/cloud.ts'

const PREVIEW_LENGTH = 500
/** More than any title needs; a hostile one would fill the shelf. */
const MAX_TITLE_LENGTH = 1000
const TYPES = ['url', 'code', 'richtext', 'html'] as const

/** Pictures travel whole. One that could hold scripts is only a text. */
const PICTURE = /^data:image\/(?:png|jpeg|gif|webp|avif|bmp);base64,/i

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const time = (value: unknown) => (isTime(value) && value > 0 ? value : 0)

/** Null for a document that holds nothing to show. */
export function asClip(
  { id: documentId, fields }: CloudDocument,
  collectionId: string | null = null,
): SharedClip | null {
  const given = text(fields.content) ?? ''
  if (!given.trim()) return null
  const isPicture = fields.type === 'image' && PICTURE.test(given)
  const claimed = isPicture ? 'image' : (TYPES.find((type) => type === fields.type) ?? 'text')
  // An address that would run something in a browser is only a text.
  const type = claimed === 'url' && !/^\s*https?:\/\//i.test(given) ? 'text' : claimed
  const content = type === 'html' ? sanitizeHtml(given) : given
  const id = text(fields.id) || documentId
  const preview = cutText(text(fields.preview) ?? (isPicture ? '' : given), PREVIEW_LENGTH)
  return {
    id,
    type,
    content,
    preview,
    title: cutText(text(fields.title) ?? (preview || 'Shared clip'), MAX_TITLE_LENGTH),
    hash: text(fields.hash) ?? id,
    sharedByUid: text(fields.sharedByUid) ?? '',
    sharedByEmail: text(fields.sharedByEmail) ?? '',
    sharedAt: time(fields.sharedAt),
    collectionId: collectionId ?? text(fields.collectionId) ?? null,
  }
}

export function asPerson({ fields }: CloudDocument): SharePerson | null {
  const [uid, email, displayName] = [text(fields.uid), text(fields.email), text(fields.displayName)]
  if (uid === undefined || email === undefined) return null
  return { uid, email, ...(displayName && { displayName }), lastSharedAt: time(fields.lastSharedAt) }
}

export const asMembership = ({ id, fields }: CloudDocument): SharedMembership => ({
  collectionId: text(fields.collectionId) || id,
  name: cutText(text(fields.name) || 'Shared', MAX_TITLE_LENGTH),
  role: fields.role === 'owner' ? 'owner' : 'member',
  ownerUid: text(fields.ownerUid) ?? '',
  joinedAt: time(fields.joinedAt),
  memberCount: time(fields.memberCount) || 1,
})

export function asMember({ id, fields }: CloudDocument): SharedCollectionMember {
  return {
    uid: text(fields.uid) || id,
    email: text(fields.email) ?? '',
    role: fields.role === 'owner' ? 'owner' : 'member',
    addedAt: time(fields.addedAt),
  }
}
