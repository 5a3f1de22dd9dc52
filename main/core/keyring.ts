import type { Secrets } from '../../platform/secrets.ts'
import { PersistedStore } from './persisted-store.ts'
import { isAccountKept } from './stored-sign-in.ts'

/** Whether the user left the system's secret storage locked when asked last. */
const store = new PersistedStore('keyring', { isDeclined: false })

/**
 * Opens the system's secret storage for what is kept of an account, if there is one. Who declines to unlock it is asked
 * again only when signing in; until then it is used as soon as something else has unlocked it.
 */
export async function openKeyringForAccount(secrets: Secrets, { isSigningIn = false } = {}): Promise<void> {
  if (!isSigningIn && (secrets.available || !isAccountKept())) return
  const { isDeclined } = store.read()
  const ask = isSigningIn || !isDeclined
  const isLocked = (await secrets.open({ ask })) === 'locked'
  if (!ask || isLocked === isDeclined) return
  try {
    store.update({ isDeclined: isLocked })
  } catch (error) {
    console.warn('[keyring] the next start asks again:', (error as Error).message)
  }
}
