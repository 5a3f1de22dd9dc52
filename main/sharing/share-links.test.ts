import { createDecipheriv } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { ClipType, ItemMetadata } from '../../packages/shared/clip.ts'
import { formatShareLinkExpiry } from '../../packages/shared/share-links.ts'
import { startCloud } from '../../test/cloud/start-cloud.ts'
import { libraryFolder, PIXEL } from '../../test/library-fixture.ts'
import type { Cloud } from '../cloud/cloud.ts'
import { encryptSharePayload, sanitizeShareFilename, shareLinkKindFor } from './share-link-payload.ts'
import { createShareLinkForClip, listShareLinks, revokeShareLink, type ShareLinkDeps } from './share-link-service.ts'

vi.hoisted(() => (process.env.VELLUMATE_SHARE_URL = 'https://share.example/s/'))

const LINK_ID = 'abcdefghijklmnopqrst-_'
const folder = libraryFolder()
const library = folder.open()
let server: Awaited<ReturnType<typeof startCloud>>
let cloud: Cloud
let deps: ShareLinkDeps
let copied: string[]
/** What the service was sent, as it keeps it. */
let kept: Buffer | undefined

beforeAll(async () => {
  server = await startCloud()
  cloud = await server.client('a@example.com')
  server.rule = () => null
  const expiresAt = Date.now() + 7 * 24 * 3_600_000
  const path = `shares/${LINK_ID}`
  Object.assign(server.functions, {
    createShareLink({ ciphertext }: { ciphertext?: string }) {
      if (!ciphertext) return { linkId: LINK_ID, storagePath: path }
      kept = Buffer.from(ciphertext, 'base64')
      return { linkId: LINK_ID, expiresAt }
    },
    finalizeShareLink: () => ({ linkId: LINK_ID, expiresAt }),
    listMyShareLinks: () => ({ links: [{ id: LINK_ID, revoked: true }], active: 0, limits: { maxActive: 50 } }),
    revokeShareLink: () => ({}),
  })
})
afterAll(async () => {
  await server.close()
  folder.remove()
})

beforeEach(() => {
  copied = []
  kept = undefined
  deps = {
    library,
    platform: 'linux',
    syncEngine: {
      getFirestoreContext: () => ({ cloud, user: cloud.identity.user! }),
      resolveFullResImage: async (clip) => clip.content,
      materializeFileClip: async (clip) => JSON.parse(clip.content) as string[],
    },
    confirmSensitive: vi.fn(async () => false),
    onEncrypting: vi.fn(),
    writeUrlToClipboard: async (url) => copied.push(url) > 0,
  }
})

const add = (type: ClipType, content: string, metadata: ItemMetadata = {}) =>
  library.upsertItem({ type, content, preview: content.slice(0, 80), title: '', metadata }).id

/** Reads a link as the web page does: from its address and what the service keeps. */
function open(url: string, sealed: Buffer) {
  const key = Buffer.from(new URL(url).hash.replace('#k=', ''), 'base64url')
  const cipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(5, 17))
  cipher.setAAD(sealed.subarray(0, 17)).setAuthTag(sealed.subarray(-16))
  const frame = Buffer.concat([cipher.update(sealed.subarray(17, -16)), cipher.final()])
  const length = frame.readUInt32BE()
  return { meta: JSON.parse(frame.toString('utf8', 4, 4 + length)) as object, content: frame.subarray(4 + length) }
}

it('makes links that open to the clip, while the service holds nothing readable', async () => {
  mkdirSync(join(folder.folder, 'files'), { recursive: true })
  const film = join(folder.folder, 'files/My film.mp4')
  const bytes = Buffer.alloc(300_000, 'secret words ')
  writeFileSync(film, bytes)
  const picture = Buffer.from(PIXEL.split(',')[1]!, 'base64')
  const cases: [id: string, kind: string, content: Buffer, more: object][] = [
    [add('html', '<p>Meet at <b>nine</b></p>'), 'text', Buffer.from('Meet at nine'), { mime: 'text/plain' }],
    [add('url', ' https://example.com/a '), 'link', Buffer.from('https://example.com/a'), { mime: 'text/uri-list' }],
    [add('image', PIXEL), 'image', picture, { mime: 'image/png', filename: 'image.png' }],
    [add('file', JSON.stringify([film])), 'video', bytes, { mime: 'video/mp4', filename: 'My film.mp4' }],
  ]
  for (const [id, kind, content, more] of cases) {
    const made = await createShareLinkForClip(deps, id, { expiryDays: 7 })
    expect(made).toMatchObject({ ok: true, message: 'Link copied — expires in 7 days' })
    const sealed = kept ?? Buffer.from(server.objects.stored.get(`shares/${LINK_ID}`)!.bytes)
    kept = undefined
    expect(sealed.includes('secret words') || sealed.includes('nine')).toBe(false)
    const opened = open(copied.at(-1)!, sealed)
    expect(opened.content.equals(content)).toBe(true)
    expect(opened.meta).toEqual({ v: 1, kind, size: content.length, createdAt: expect.any(Number), ...more })
  }
  expect(copied[0]).toMatch(/^https:\/\/share\.example\/s\/\?id=[\w-]{22}#k=[\w-]{43}$/)
})

it('says why a clip gets no link, and sends nothing of it', async () => {
  const refused = async (id: string) => (await createShareLinkForClip(deps, id)) as { reason: string; error: string }
  expect(await refused(add('text', 'password: hunter2'))).toMatchObject({ reason: 'cancelled' })
  const recovery = add('text', 'ABCD-EFGH', { vellumateRecoveryCode: true, sensitive: true })
  expect(await refused(recovery)).toMatchObject({ reason: 'unsupported' })
  expect(deps.onEncrypting).not.toHaveBeenCalled()
  expect(await refused(add('file', JSON.stringify(['/a', '/b'])))).toMatchObject({ error: 'Share one file at a time.' })
  expect(await refused(add('file', JSON.stringify([folder.folder])))).toMatchObject({
    error: 'Folders can’t be shared as a link yet.',
  })
  expect(await refused('gone')).toMatchObject({ error: 'Clip not found.' })
  deps.writeUrlToClipboard = async () => false
  expect(await refused(add('text', 'plain words'))).toMatchObject({ reason: 'error' })
  kept = undefined
  deps.syncEngine.getFirestoreContext = () => null
  expect(await refused('gone')).toMatchObject({ reason: 'signin' })
  expect([copied, kept]).toEqual([[], undefined])
})

it('lists and revokes links', async () => {
  expect(await listShareLinks(deps)).toMatchObject({ ok: true, links: [{ id: LINK_ID }], maxActive: 50 })
  expect(await revokeShareLink(deps, LINK_ID)).toEqual({ ok: true })
  expect(await revokeShareLink(deps, 'too-short')).toMatchObject({ error: 'Bad link id.' })
})

it('counts the time that a link has left by the service’s clock', async () => {
  const ahead = 3 * 24 * 3_600_000
  const seconds = (at: number) => ({ seconds: String(Math.floor(at / 1000)), nanos: 0 })
  const clock = vi.spyOn(server.documents, 'now').mockImplementation(() => seconds(Date.now() + ahead))
  const expiresAt = Date.now() + ahead + 24 * 3_600_000
  const createShareLink = vi.spyOn(server.functions, 'createShareLink').mockReturnValue({ linkId: LINK_ID, expiresAt })
  const links = [{ id: LINK_ID, createdAt: 0, expiresAt }]
  const listMyShareLinks = vi.spyOn(server.functions, 'listMyShareLinks').mockReturnValue({ links })

  expect(await createShareLinkForClip(deps, add('text', 'plain'))).toMatchObject({
    message: 'Link copied — expires in 1 day',
  })
  const answer = await listShareLinks(deps)
  const left = answer.ok ? formatShareLinkExpiry(answer.links[0]!.expiresAt, Date.now()) : ''
  expect(left).toBe('expires in 1 day')
  for (const mock of [clock, createShareLink, listMyShareLinks]) mock.mockRestore()
})

it('rounds the time that a link has left in two steps', () => {
  const left = (hours: number) => formatShareLinkExpiry(hours * 3_600_000, 0)
  expect([36, 1.5, 0.3, -4, 23.5].map(left)).toEqual([
    'expires in 2 days',
    'expires in 2 hours',
    'expires in 1 hour',
    'expires in 1 hour',
    'expires in 1 day',
  ])
})

it('keeps names and kinds harmless, and its limits', async () => {
  const names = ['../x', 'a\\b.txt', 'a\tb', '   ', '..', 7]
  expect(names.map((name) => sanitizeShareFilename(name))).toEqual([
    '.._x',
    'a_b.txt',
    'a_b',
    'shared-file',
    'shared-file',
    'shared-file',
  ])
  const kinds = [
    { mime: 'image/svg+xml', filename: 'logo.svg' },
    { filename: 'IMG_1.HEIC' },
    { mime: 'application/pdf', filename: 'movie.mp4' },
  ]
  expect(kinds.map(shareLinkKindFor)).toEqual(['file', 'image', 'video'])
  const payload = { meta: { kind: 'text' as const, createdAt: 0 }, content: Buffer.alloc(0) }
  await expect(encryptSharePayload(payload, Buffer.alloc(16))).rejects.toThrow('Share link key must be 256 bits')
})
