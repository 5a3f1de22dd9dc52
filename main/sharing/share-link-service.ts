import { readFile, stat } from 'node:fs/promises'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { looksSensitive } from '../../packages/shared/sensitive-content.ts'
import { formatShareLinkExpiry } from '../../packages/shared/share-links.ts'
import type { ShareLink, ShareLinkIpcResult } from '../../packages/shared/sync-records.ts'
import { toPlainText } from '../capture/clipboard/html-text.ts'
import { isRecoveryCodeClip, RECOVERY_CODE_STAYS } from '../../packages/shared/recovery-clip.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { clockBehind } from '../cloud/server-clock.ts'
import type { SyncEngine } from '../sync/sync-engine.ts'
import { mimeForFilename } from '../core/file-types.ts'
import { buildShareLinkUrl, encryptSharePayload, shareLinkKindFor, type SharePayload } from './share-link-payload.ts'

const MAX_CONTENT_BYTES = 100 * 1024 * 1024
/** A sealed payload up to here travels inside the request; a larger one is uploaded. */
export const SHARE_LINK_INLINE_MAX_BYTES = 262_144
const SIGN_IN = 'Sign in to create share links.'
const LINK_ID = /^[\w-]{22}$/

type Failure = Extract<ShareLinkIpcResult, { ok: false }>
type Created = { ok: true; url: string; expiresAt: number; message: string } | Failure

export interface ShareLinkDeps {
  library: Pick<ClipboardDatabase, 'getItem' | 'resolveImageContent' | 'refuseUnreadable'>
  syncEngine: Pick<SyncEngine, 'getFirestoreContext' | 'resolveFullResImage' | 'materializeFileClip'>
  platform: NodeJS.Platform
  /** Asks the user before a link to a clip that looks secret. */
  confirmSensitive(): Promise<boolean>
  /** Puts the link on the clipboard as a write of the program's own; false when that failed. */
  writeUrlToClipboard(url: string): Promise<boolean>
  /** The clip was cleared for sharing. */
  onEncrypting?(): void
  now?(): number
}

const failed = (reason: string, error: string): Failure => ({ ok: false, reason, error })

/** Thrown where the payload is built; its text is for the user. */
class NotShareable extends Error {
  readonly reason: string
  constructor(reason: string, message: string) {
    super(message)
    this.reason = reason
  }
}

/** The message without the client library's type in front. */
export function errorMessage(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error ?? '')
  return text.replace(/^\w*Error:\s*/, '').trim() || 'Could not create a share link.'
}

function failureOf(error: unknown): Failure {
  if (error instanceof NotShareable) return failed(error.reason, error.message)
  const code = typeof error === 'object' && error !== null && 'code' in error ? String(error.code) : ''
  return code.endsWith('unauthenticated') ? failed('signin', SIGN_IN) : failed('error', errorMessage(error))
}

export const toShareLinkIpcResult = (result: Created): ShareLinkIpcResult =>
  result.ok ? { ok: true, expiresAt: result.expiresAt, message: result.message } : result

function checkSize(bytes: number): void {
  if (bytes > MAX_CONTENT_BYTES)
    throw new NotShareable(
      'too-large',
      `Share links are limited to ${Math.round(MAX_CONTENT_BYTES / 2 ** 20)} MB per clip.`,
    )
}

export function shareLinkClipLooksSensitive(clip: ClipboardItem): boolean {
  if (clip.metadata.sensitive === true) return true
  return clip.type !== 'image' && clip.type !== 'file' && looksSensitive(toPlainText(clip))
}

async function imagePayload({ library, syncEngine }: ShareLinkDeps, clip: ClipboardItem, createdAt: number) {
  if (clip.metadata.storagePath) await syncEngine.resolveFullResImage(clip)
  const current = library.getItem(clip.id) ?? clip
  const [, mime = '', base64] =
    /^data:([^;,]*)(?:;[^;,]*)*;base64,([\s\S]*)$/i.exec(library.resolveImageContent(current) || current.content) ?? []
  if (!base64) throw new NotShareable('error', 'Could not read this image.')
  const content = Buffer.from(base64, 'base64')
  checkSize(content.length)
  const subtype = mime.split('/')[1]?.toLowerCase()
  const extension = { 'svg+xml': 'svg', jpeg: 'jpg' }[subtype ?? ''] ?? (subtype || 'png')
  return { meta: { kind: 'image', createdAt, mime, filename: `image.${extension}` }, content } satisfies SharePayload
}

async function filePayload({ syncEngine }: ShareLinkDeps, clip: ClipboardItem, createdAt: number) {
  const [path, ...others] = await syncEngine.materializeFileClip(clip)
  if (!path) throw new NotShareable('unsupported', 'This file is not available on this device.')
  if (others.length > 0) throw new NotShareable('unsupported', 'Share one file at a time.')
  const found = await stat(path)
  if (!found.isFile()) throw new NotShareable('unsupported', 'Folders can’t be shared as a link yet.')
  checkSize(found.size)
  const filename = path.split(/[/\\]/).findLast(Boolean) ?? 'file'
  const mime = mimeForFilename(filename)
  const content = await readFile(path)
  return { meta: { kind: shareLinkKindFor({ mime, filename }), createdAt, mime, filename }, content }
}

/** What the link will hold; rejects with the reason when the clip cannot be had or shared. */
export async function buildSharePayload(deps: ShareLinkDeps, clip: ClipboardItem): Promise<SharePayload> {
  deps.library.refuseUnreadable(clip)
  const createdAt = deps.now?.() ?? Date.now()
  if (clip.type === 'image') return imagePayload(deps, clip, createdAt)
  if (clip.type === 'file') return filePayload(deps, clip, createdAt)
  if (clip.type === 'url') {
    const title = clip.title && clip.title !== clip.content ? clip.title : undefined
    return {
      meta: { kind: 'link', createdAt, mime: 'text/uri-list', title },
      content: Buffer.from(clip.content.trim()),
    }
  }
  const text = toPlainText(clip)
  if (!text.trim()) throw new NotShareable('unsupported', 'This clip has no text to share.')
  const content = Buffer.from(text)
  checkSize(content.length)
  return { meta: { kind: 'text', createdAt, mime: 'text/plain' }, content }
}

interface Registered {
  linkId: string
  expiresAt: number
}

/** Gives the sealed clip to the service, which returns the link's id. */
async function register(
  { syncEngine, platform }: ShareLinkDeps,
  kind: string,
  ciphertext: Buffer,
  expiryDays?: number,
): Promise<Registered> {
  const account = syncEngine.getFirestoreContext()
  if (!account) throw new NotShareable('signin', SIGN_IN)
  const { cloud, user } = account
  const request = { kind, platform, ...(expiryDays && { expiryDays }) }
  if (ciphertext.length <= SHARE_LINK_INLINE_MAX_BYTES)
    return cloud.call<Registered>('createShareLink', { ...request, ciphertext: ciphertext.toString('base64') })
  const { linkId, storagePath } = await cloud.call<{ linkId: string; storagePath: string }>('createShareLink', {
    ...request,
    size: ciphertext.length,
  })
  await cloud.objects.upload(storagePath, ciphertext, {
    contentType: 'application/octet-stream',
    metadata: { ownerUid: user.uid, linkId },
  })
  return cloud.call<Registered>('finalizeShareLink', { linkId, platform })
}

type Account = NonNullable<ReturnType<SyncEngine['getFirestoreContext']>>

/** What to take from the service's times: by a clock that is days ahead, an open link would seem to have expired. */
const behindService = ({ cloud, user }: Account) => clockBehind({ documents: cloud.documents, userId: user.uid })

/** Makes a link that anyone can open, and puts it on the clipboard. */
export async function createShareLinkForClip(
  deps: ShareLinkDeps,
  id: string,
  { expiryDays }: { expiryDays?: number } = {},
): Promise<Created> {
  const account = deps.syncEngine.getFirestoreContext()
  if (!account) return failed('signin', SIGN_IN)
  const clip = deps.library.getItem(id)
  if (!clip) return failed('error', 'Clip not found.')
  if (isRecoveryCodeClip(clip.metadata)) return failed('unsupported', RECOVERY_CODE_STAYS)
  if (shareLinkClipLooksSensitive(clip) && !(await deps.confirmSensitive())) return failed('cancelled', 'Cancelled.')
  deps.onEncrypting?.()
  try {
    const payload = await buildSharePayload(deps, clip)
    const { ciphertext, key } = await encryptSharePayload(payload)
    const behind = behindService(account)
    const registered = await register(deps, payload.meta.kind, ciphertext, expiryDays)
    const url = buildShareLinkUrl(registered.linkId, key)
    if (!(await deps.writeUrlToClipboard(url))) throw new Error('The link could not be put on the clipboard.')
    const expiresAt = registered.expiresAt - (await behind)
    const expiry = formatShareLinkExpiry(expiresAt, deps.now?.() ?? Date.now())
    return { ok: true, url, expiresAt, message: `Link copied — ${expiry}` }
  } catch (error) {
    return failureOf(error)
  }
}

export async function listShareLinks({
  syncEngine,
}: Pick<ShareLinkDeps, 'syncEngine'>): Promise<
  { ok: true; links: ShareLink[]; active: number; maxActive: number } | Failure
> {
  const account = syncEngine.getFirestoreContext()
  if (!account) return failed('signin', 'Sign in to see your shared links.')
  try {
    const [reply, behind] = await Promise.all([
      account.cloud.call<{
        links?: ShareLink[]
        active?: number
        limits?: { maxActive?: number }
      } | null>('listMyShareLinks', {}),
      behindService(account),
    ])
    const links = Array.isArray(reply?.links) ? reply.links : []
    return {
      ok: true,
      links: links.map((link) => ({
        ...link,
        createdAt: link.createdAt - behind,
        expiresAt: link.expiresAt - behind,
      })),
      active: reply?.active ?? 0,
      maxActive: reply?.limits?.maxActive ?? 0,
    }
  } catch (error) {
    return failed('error', errorMessage(error))
  }
}

export async function revokeShareLink(
  { syncEngine }: Pick<ShareLinkDeps, 'syncEngine'>,
  linkId: string,
): Promise<{ ok: true } | Failure> {
  const account = syncEngine.getFirestoreContext()
  if (!account) return failed('signin', 'Sign in first.')
  if (!LINK_ID.test(linkId)) return failed('error', 'Bad link id.')
  try {
    await account.cloud.call('revokeShareLink', { linkId })
    return { ok: true }
  } catch (error) {
    return failed('error', errorMessage(error))
  }
}
