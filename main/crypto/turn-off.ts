import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { shownText } from '../core/shown-text.ts'
import { type CryptoContext, ensureSignedIn, forgetEncryption } from './crypto-context.ts'
import { openSharedDocuments } from './seal-existing.ts'
import { keywrapPath, optOutPath } from './keywrap.ts'

/**
 * Turns the account's encryption off, on every device: the cloud's encrypted history goes, and this device uploads its
 * own anew, readable. Sync stands still meanwhile. Until the key document is gone the account counts as encrypted here:
 * a failure on the way leaves it so, and lets nothing readable go up.
 */
export async function disableE2ee(context: CryptoContext): Promise<IpcResult> {
  const { engine, published } = context.sync
  try {
    const account = await ensureSignedIn(context)
    if (!account) return { ok: false, error: 'Sign in first' }
    const { userId, documents } = account
    engine.disable()
    try {
      // First the mark, or another device could set encryption up again in between.
      await documents.set(optOutPath(userId), { at: Date.now(), deviceId: getDeviceId() })
      await documents.delete(keywrapPath(userId))
      const stored = context.keyFile.find(userId)
      if (stored) await openSharedDocuments(context, userId, stored.key)
    } catch (error) {
      void engine.enable()
      throw error
    }
    context.stopBlockedWatch()
    forgetEncryption(context, userId)
    await engine.clearCloudHistory()
    context.stopLockedHandoffWatch()
    published.emitState({ e2ee: 'off' })
    engine.resetBackfill(userId)
    void engine.enable()
    return { ok: true }
  } catch (error) {
    return { ok: false, error: shownText(error, 'Failed to disable E2EE') }
  }
}
