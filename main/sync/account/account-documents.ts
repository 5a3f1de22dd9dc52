/** What an account's own document and its neighbours hold: who it is, its devices, how much is kept. */
import { getDeviceId, getDeviceName } from '../../core/device-identity.ts'
import { getPendingReferral } from '../../core/referral.ts'
import { isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import type { Cloud, CloudUser, Unsubscribe } from '../../cloud/cloud.ts'
import type { PublishedState } from '../../cloud/account.ts'
import { isTransientNetworkError } from '../../cloud/sync-errors.ts'

const HEARTBEAT_MS = 5 * 60_000
const DEVICE_HEARTBEAT_RETRY_MS = 60_000

/** Follows whether the account may see what only administrators see, and how many clips it has in the cloud. */
export function watchAccount(
  { documents }: Cloud,
  userId: string,
  { emitState }: PublishedState,
  accountRead: () => void,
): Unsubscribe {
  let known: string | null = null
  const ends = [
    documents.watchDocument(
      `users/${userId}`,
      ({ document, fromCache }) => {
        // Without the server's word, "there is none" means only that it was not asked.
        if (fromCache) return
        emitState({ isAdmin: document?.fields.admin === true })
        const read = JSON.stringify(document?.fields)
        if (read !== known) accountRead()
        known = read
      },
      ({ message }) => console.warn('[auth] the account cannot be read:', message),
      { includeMetadataChanges: true },
    ),
    documents.watchDocument(
      `users/${userId}/config/clipCount`,
      ({ document }) => {
        const count = document?.fields.count
        emitState({ syncedClipCount: typeof count === 'number' && count >= 0 ? count : null })
      },
      () => emitState({ syncedClipCount: null }),
    ),
  ]
  return () => ends.forEach((end) => end())
}

/** The document of a new account is begun here, and who invited it is recorded; neither ever fails the sign-in. */
export async function ensureProfileDoc(
  cloud: Cloud,
  { uid, email, displayName }: Pick<CloudUser, 'uid' | 'email' | 'displayName'>,
  isNew: boolean,
): Promise<void> {
  const begun = isNew && { createdAt: Date.now(), hasOnboarded: false }
  try {
    await cloud.documents.merge(`users/${uid}`, { email, displayName, ...begun })
    if (isNew) await cloud.call('recordSignup', { displayName, ref: getPendingReferral() })
  } catch (error) {
    console.warn('[auth] the profile is incomplete:', (error as Error).message)
  }
}

interface DeviceHeartbeat {
  /** Never rejects; most calls do nothing. */
  beat(cloud: Cloud, userId: string): Promise<void>
  reset(): void
}

/** Says that this device is alive, at most every five minutes. `refused` is called when the account did not take it. */
export function createDeviceHeartbeat(refused: () => void): DeviceHeartbeat {
  let lastAt = 0
  let retryAt = 0
  return {
    async beat(cloud, userId) {
      const now = Date.now()
      if (now - lastAt < HEARTBEAT_MS || now < retryAt) return
      retryAt = now + DEVICE_HEARTBEAT_RETRY_MS
      try {
        await cloud.documents.merge(`users/${userId}/devices/${getDeviceId()}`, {
          name: getDeviceName(),
          platform: process.platform,
          lastSeenAt: now,
        })
        lastAt = now
      } catch (error) {
        if (isBlockedWriteError(error)) refused()
        // The connection may have died without anyone noticing: nothing would arrive here any more.
        else if (isTransientNetworkError(error)) void cloud.reconnect()
        else console.warn('[sync] device heartbeat failed:', (error as Error).message)
      }
    },
    reset() {
      lastAt = 0
      retryAt = 0
    },
  }
}
