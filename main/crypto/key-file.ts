import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Secrets } from '../../platform/secrets.ts'
import { writeWholeFile } from '../core/whole-files.ts'
import type { SyncKey } from './encryption.ts'
import { KEY_BYTES } from './envelopes.ts'

/** A key of an account, as this device keeps it. */
export interface StoredKey {
  userId: string
  /** Empty for the oldest generation. */
  keyId: string
  key: SyncKey
  /** Only the account's password vouches for it, which the cloud could have forged. */
  passwordOnly: boolean
  /** Made by a set-up of this device that the cloud has not confirmed. */
  unconfirmed: boolean
}

export type KeyFileReadError = 'unreadable' | 'sealed-unavailable' | 'unseal-failed'

function readRecord(text: string): StoredKey | null {
  let record: unknown
  try {
    record = JSON.parse(text)
  } catch {
    return null
  }
  if (typeof record !== 'object' || record === null) return null
  const { uid, keyId, key, passwordOnly, unconfirmed } = record as Record<string, unknown>
  const bytes = typeof key === 'string' ? Buffer.from(key, 'base64') : null
  if (typeof uid !== 'string' || !uid || bytes?.length !== KEY_BYTES) return null
  return {
    userId: uid,
    keyId: typeof keyId === 'string' ? keyId : '',
    key: bytes,
    passwordOnly: passwordOnly === true,
    unconfirmed: unconfirmed === true,
  }
}

function isJsonObject(text: string): boolean {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null
  } catch {
    return false
  }
}

/**
 * The account's key on this device, so that it starts unlocked next time: one file, sealed by the system's secret storage.
 * While that cannot be had, the key is kept in memory and written later.
 */
export class KeyFile {
  readonly path: string
  #inForce: StoredKey | null = null
  /** Found unsealed. Anybody could have put it there, so it is only tried against the account's own commitment. */
  #candidate: StoredKey | null = null
  #readError: KeyFileReadError | null = null
  #isSealPending = false

  constructor(
    folder: string,
    readonly secrets: () => Pick<Secrets, 'available' | 'seal' | 'unseal'>,
  ) {
    this.path = join(folder, 'vellumate.sync-key')
  }

  /** The account's stored key; with a key id, only one of that generation. */
  find(userId: string, keyId = ''): StoredKey | null {
    if (this.#inForce) this.flushPendingSeal()
    else this.#read()
    const stored = this.#inForce
    return stored?.userId === userId && (!keyId || stored.keyId === keyId) ? stored : null
  }

  isPasswordOnly(userId: string): boolean {
    return this.find(userId)?.passwordOnly ?? false
  }

  findUnsealed(userId: string): StoredKey | null {
    if (!this.#inForce) this.#read()
    return !this.#inForce && this.#candidate?.userId === userId ? this.#candidate : null
  }

  get readError(): KeyFileReadError | null {
    return this.#inForce ? null : this.#readError
  }

  /** Throws when the sealed key cannot be written; this run has it anyway, and writes it later. */
  store(stored: Omit<StoredKey, 'unconfirmed'> & { unconfirmed?: boolean }): void {
    this.#inForce = { unconfirmed: false, ...stored }
    this.#candidate = null
    this.#readError = null
    this.#isSealPending = true
    if (this.secrets().available) this.#write(this.#inForce)
  }

  /** True when a key that waited for the system's secret storage is now on disk. */
  flushPendingSeal(): boolean {
    if (!this.#isSealPending || !this.#inForce || !this.secrets().available) return false
    try {
      this.#write(this.#inForce)
      return true
    } catch (error) {
      console.warn('[e2ee] the key file cannot be written yet:', error)
      return false
    }
  }

  clear(): void {
    this.#inForce = null
    this.#candidate = null
    this.#readError = null
    this.#isSealPending = false
    try {
      rmSync(this.path, { force: true })
    } catch (error) {
      console.warn('[e2ee] the key file could not be deleted:', error)
    }
  }

  #write({ userId, keyId, key, passwordOnly, unconfirmed }: StoredKey): void {
    const record = {
      version: 2,
      uid: userId,
      keyId,
      key: key.toString('base64'),
      ...(passwordOnly && { passwordOnly }),
      ...(unconfirmed && { unconfirmed }),
    }
    writeWholeFile(this.path, this.secrets().seal(JSON.stringify(record)))
    this.#isSealPending = false
  }

  #read(): void {
    let bytes: Buffer
    this.#readError = null
    this.#candidate = null
    try {
      bytes = readFileSync(this.path)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') this.#readError = 'unreadable'
      return
    }
    const text = bytes.toString('utf8')
    if (isJsonObject(text)) {
      this.#candidate = readRecord(text)
      return
    }
    const secrets = this.secrets()
    if (!secrets.available) {
      this.#readError = 'sealed-unavailable'
      return
    }
    try {
      this.#inForce = readRecord(secrets.unseal(bytes))
    } catch {
      this.#readError = 'unseal-failed'
    }
  }
}
