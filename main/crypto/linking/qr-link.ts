/**
 * Linking a device by a QR code: one device shows it, the other scans it. The code holds a secret that the cloud never
 * sees. It proves that a request comes from the device that scanned, and it goes into the key that seals the account's.
 */
import { createCipheriv, createDecipheriv, createHash, createHmac, randomBytes } from 'node:crypto'
import {
  QR_ACCOUNT_LABEL,
  QR_LINK_PROTOCOL,
  QR_LINK_TTL_MS,
  QR_LINK_VERSION,
  QR_MATCH_LABEL,
  QR_MATCH_MAX,
  QR_MATCH_MIN,
  QR_PROOF_LABEL,
  QR_SECRET_BYTES,
  QR_SESSION_ID_LENGTH,
  QR_WRAP_INFO,
  QR_WRAP_PREFIX,
} from '../../../packages/shared/device-linking.ts'
import { QR_LINK_WEB_URL } from '../../core/configuration.ts'
import type { CloudFields } from '../../cloud/cloud.ts'
import type { SyncKey } from '../encryption.ts'
import {
  computeKeyCheck,
  isWellFormedKeyCheck,
  KEY_BYTES,
  keyCheckEquals,
  normalizeE2eeKeyId,
  strictBase64,
} from '../envelopes.ts'
import { isDeviceRequestExpired } from './device-approval.ts'
import { generateHandoffKeypair, publicKeyOf, sharedKey } from './x25519.ts'

/** Who shows the code: "g" the device that grants the key, "r" the one that requests it. */
type QrMode = 'g' | 'r'
type RandomSource = (length: number) => Buffer

const ID_ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const IV_BYTES = 12
const TAG_BYTES = 16
const MAX_NAME = 200
const MAX_PLATFORM = 64

/** One code, held only in memory by the device that shows it. */
export interface QrSession {
  mode: QrMode
  /** Names the account to a device that is signed in to it, and to nobody else. */
  account: string
  sessionId: string
  publicKey: Buffer
  privateKey: Buffer
  secret: Buffer
  expiresAt: number
  /** What the QR code says. It holds the secret: never log it. */
  url: string
}

export const qrAccountTag = (userId: string): string =>
  createHash('sha256').update(`${QR_ACCOUNT_LABEL}\0${userId}`).digest('base64url').slice(0, 12)

export function randomSessionId(random: RandomSource = randomBytes): string {
  let id = ''
  // Bytes from 248 on are left out: the first letters would be more likely than the others.
  while (id.length < QR_SESSION_ID_LENGTH)
    for (const byte of random(32)) if (byte < 248 && id.length < QR_SESSION_ID_LENGTH) id += ID_ALPHABET[byte % 62]
  return id
}

export function buildQrLinkUrl(link: Omit<QrSession, 'privateKey' | 'url'>): string {
  const parameters = {
    v: QR_LINK_VERSION,
    m: link.mode,
    a: link.account,
    s: link.sessionId,
    k: link.publicKey.toString('base64url'),
    n: link.secret.toString('base64url'),
    x: Math.floor(link.expiresAt / 1000),
  }
  const fragment = Object.entries(parameters).map(([name, value]) => `${name}=${value}`)
  return `${QR_LINK_WEB_URL}#${fragment.join('&')}`
}

export function createQrSession(
  mode: QrMode,
  userId: string,
  now = Date.now(),
  random: RandomSource = randomBytes,
): QrSession {
  const session = {
    mode,
    ...generateHandoffKeypair(random(KEY_BYTES)),
    account: qrAccountTag(userId),
    sessionId: randomSessionId(random),
    secret: random(QR_SECRET_BYTES),
    expiresAt: now + QR_LINK_TTL_MS,
  }
  return { ...session, url: buildQrLinkUrl(session) }
}

/** Text and bytes with a zero byte between them. */
const separated = (...pieces: (string | Uint8Array)[]): Buffer =>
  Buffer.concat(pieces.flatMap((piece, i) => (i > 0 ? [Buffer.alloc(1), Buffer.from(piece)] : [Buffer.from(piece)])))

const isSound = (secret: Uint8Array, requesterPub: Uint8Array) =>
  secret.length === QR_SECRET_BYTES && requesterPub.length === KEY_BYTES

/** Only a device that has read the code can make it. */
export function qrRequestProof(secret: Uint8Array, sessionId: string, requesterPub: Uint8Array, mode: QrMode): string {
  if (!isSound(secret, requesterPub)) throw new Error('Invalid QR proof input')
  return createHmac('sha256', secret)
    .update(separated(QR_PROOF_LABEL, mode, sessionId, requesterPub))
    .digest('base64')
}

/** A number for people to compare; the same in both modes. */
export function qrMatchCode(secret: Uint8Array, sessionId: string, requesterPub: Uint8Array): number {
  if (!isSound(secret, requesterPub)) throw new Error('Invalid QR match input')
  const digest = createHmac('sha256', secret)
    .update(separated(QR_MATCH_LABEL, sessionId, requesterPub))
    .digest()
  return QR_MATCH_MIN + (digest.readUInt32BE() % (QR_MATCH_MAX - QR_MATCH_MIN + 1))
}

interface Exchange {
  mode: QrMode
  sessionId: string
  secret: Uint8Array
}

function deriveQrWrapKey(
  { mode, sessionId, secret }: Exchange,
  ownPrivate: Uint8Array,
  otherPublic: Uint8Array,
  requesterPub: Uint8Array,
  grantorPub: Uint8Array,
): Buffer {
  const info = separated(QR_WRAP_INFO, mode, sessionId, Buffer.concat([requesterPub, grantorPub]))
  return sharedKey(ownPrivate, otherPublic, secret, info)
}

export const buildQrRequestDoc = (
  { mode, sessionId, secret }: Exchange,
  requesterPub: Buffer,
  deviceName: string,
  platform: string,
  now = Date.now(),
) => ({
  deviceName: deviceName.slice(0, MAX_NAME),
  platform: platform.slice(0, MAX_PLATFORM),
  pubKey: requesterPub.toString('base64'),
  createdAt: now,
  sasCommit: qrRequestProof(secret, sessionId, requesterPub, mode),
  protocol: QR_LINK_PROTOCOL,
})

type QrRequestCheck =
  | { ok: false; reason: 'missing' | 'invalid' | 'expired' }
  | { ok: true; requesterPub: Buffer; deviceName: string; platform: string }

export function checkQrRequest(
  { mode, sessionId, secret }: Exchange,
  request: CloudFields | null,
  now: number,
  expectedRequesterPub?: Buffer,
): QrRequestCheck {
  const refuse = (reason: 'missing' | 'invalid' | 'expired') => ({ ok: false, reason }) as const
  if (!request) return refuse('missing')
  const { protocol, createdAt, pubKey, sasCommit, deviceName, platform } = request
  if (protocol !== QR_LINK_PROTOCOL) return refuse('invalid')
  if (isDeviceRequestExpired(createdAt, now)) return refuse('expired')
  const requesterPub = strictBase64(pubKey, KEY_BYTES)
  if (!requesterPub || (expectedRequesterPub && !expectedRequesterPub.equals(requesterPub))) return refuse('invalid')
  if (!keyCheckEquals(sasCommit, qrRequestProof(secret, sessionId, requesterPub, mode))) return refuse('invalid')
  return {
    ok: true,
    requesterPub,
    deviceName: (typeof deviceName === 'string' && deviceName.trim()) || 'New device',
    platform: typeof platform === 'string' ? platform : '',
  }
}

/** The account's key, sealed for the device that scanned or showed the code. */
export function buildQrGrantDoc(
  exchange: Exchange,
  requesterPub: Buffer,
  granted: { key: SyncKey; keyId: string; userId: string },
  grantorPrivate: Buffer = randomBytes(KEY_BYTES),
  now = Date.now(),
) {
  if (granted.key.length !== KEY_BYTES) throw new Error('Invalid sync key')
  const grantorPub = publicKeyOf(grantorPrivate)
  const wrapKey = deriveQrWrapKey(exchange, grantorPrivate, requesterPub, requesterPub, grantorPub)
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', wrapKey, iv).setAAD(Buffer.from(exchange.sessionId))
  const sealed = Buffer.concat([iv, cipher.update(granted.key), cipher.final(), cipher.getAuthTag()])
  const keyId = normalizeE2eeKeyId(granted.keyId)
  return {
    grantorPub: grantorPub.toString('base64'),
    wrapped: QR_WRAP_PREFIX + sealed.toString('base64'),
    keyId,
    keyCheck: computeKeyCheck(granted.key, granted.userId, keyId),
    createdAt: now,
  }
}

type QrGrant =
  { status: 'wait' | 'denied' | 'invalid' } | { status: 'granted'; key: SyncKey; keyId: string; keyCheck: string }

export function openQrGrantDoc(
  exchange: Exchange,
  requesterPrivate: Buffer,
  keyDocument: CloudFields | null,
  userId: string,
  expectedGrantorPub?: Buffer,
): QrGrant {
  if (!keyDocument) return { status: 'wait' }
  const { denied, wrapped, grantorPub } = keyDocument
  if (denied === true) return { status: 'denied' }
  if (typeof wrapped !== 'string' || !wrapped) return { status: 'wait' }
  const grantorKey = strictBase64(grantorPub, KEY_BYTES)
  if (!grantorKey || (expectedGrantorPub && !expectedGrantorPub.equals(grantorKey))) return { status: 'invalid' }
  const sealed = wrapped.startsWith(QR_WRAP_PREFIX)
    ? strictBase64(wrapped.slice(QR_WRAP_PREFIX.length), IV_BYTES + KEY_BYTES + TAG_BYTES)
    : null
  const key = sealed && openKey(exchange, requesterPrivate, grantorKey, sealed)
  if (!key) return { status: 'invalid' }
  const keyId = normalizeE2eeKeyId(keyDocument.keyId)
  const keyCheck = computeKeyCheck(key, userId, keyId)
  if (!isWellFormedKeyCheck(keyDocument.keyCheck) || !keyCheckEquals(keyDocument.keyCheck, keyCheck))
    return { status: 'invalid' }
  return { status: 'granted', key, keyId, keyCheck }
}

function openKey(exchange: Exchange, requesterPrivate: Buffer, grantorKey: Buffer, sealed: Buffer): SyncKey | null {
  try {
    const requesterPub = publicKeyOf(requesterPrivate)
    const wrapKey = deriveQrWrapKey(exchange, requesterPrivate, grantorKey, requesterPub, grantorKey)
    const decipher = createDecipheriv('aes-256-gcm', wrapKey, sealed.subarray(0, IV_BYTES), {
      authTagLength: TAG_BYTES,
    }).setAAD(Buffer.from(exchange.sessionId))
    decipher.setAuthTag(sealed.subarray(-TAG_BYTES))
    return Buffer.concat([decipher.update(sealed.subarray(IV_BYTES, -TAG_BYTES)), decipher.final()])
  } catch {
    return null
  }
}
