import { createPrivateKey, createPublicKey, diffieHellman, hkdfSync, randomBytes } from 'node:crypto'
import { KEY_BYTES } from '../envelopes.ts'

/** What stands before the 32 bytes of a raw key in the form that the system's cryptography reads. */
const X25519_SPKI_PREFIX = Buffer.from('302a300506032b656e032100', 'hex')
const X25519_PKCS8_PREFIX = Buffer.from('302e020100300506032b656e04220420', 'hex')

const publicFromRaw = (raw: Uint8Array) =>
  createPublicKey({ key: Buffer.concat([X25519_SPKI_PREFIX, raw]), format: 'der', type: 'spki' })
const privateFromRaw = (raw: Uint8Array) =>
  createPrivateKey({ key: Buffer.concat([X25519_PKCS8_PREFIX, raw]), format: 'der', type: 'pkcs8' })

interface KeyPair {
  privateKey: Buffer
  publicKey: Buffer
}

export const publicKeyOf = (privateKey: Uint8Array): Buffer =>
  createPublicKey(privateFromRaw(privateKey)).export({ format: 'der', type: 'spki' }).subarray(-KEY_BYTES)

/** A key pair for one exchange, as raw bytes. */
export function generateHandoffKeypair(privateKey: Buffer = randomBytes(KEY_BYTES)): KeyPair {
  return { privateKey, publicKey: publicKeyOf(privateKey) }
}

/**
 * The key that two devices share, for one purpose: `info`. Throws when the other's public key is one of the few that give
 * the same secret to everybody.
 */
export function sharedKey(ownPrivate: Uint8Array, otherPublic: Uint8Array, salt: Uint8Array, info: Uint8Array): Buffer {
  const secret = diffieHellman({ privateKey: privateFromRaw(ownPrivate), publicKey: publicFromRaw(otherPublic) })
  return Buffer.from(hkdfSync('sha256', secret, salt, info, KEY_BYTES))
}
