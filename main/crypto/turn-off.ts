import { cutText } from '../../packages/shared/cut-text.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { shownText } from '../core/shown-text.ts'
import { type CryptoContext, ensureSignedIn, forgetEncryption, isSignedIn, startSync } from './crypto-context.ts'
import { openSharedDocuments } from './seal-existing.ts'
import { keywrapPath, optOutPath } from './keywrap.ts'
import type { LeftInCloud } from './synced-account.ts'

/** Everything that the account has, and this device lacks in full, before the cloud's copy goes. */
async function bringEverythingHome({ sync }: CryptoContext): Promise<LeftInCloud | null> {
  const left = await sync.files.bringHome()
  // A device that has just joined the account may still be receiving the history.
  return left || !(await sync.historyWipe.fetchMissingClips()) ? left : sync.files.bringHome()
}

const TITLE_MAX = 40

function refusal({ count, example, reason }: LeftInCloud): string {
  const title = example.length > TITLE_MAX ? `${cutText(example, TITLE_MAX)}…` : example
  const clips = count === 1 ? `“${title}” is` : `${count} clips, such as “${title}”, are`
  return `Encryption stays on: ${clips} only in the cloud and would be lost. ${reason}`
}

/**
 * Turns the account's encryption off, on every device: the cloud's encrypted history goes, and this device uploads its
 * own again, readable. What only the cloud holds is fetched first; where that fails nothing is changed. Sync pauses
 * meanwhile. Until the key document is gone the account counts as encrypted here: a failure on the way leaves it so, and
 * lets nothing readable go up.
 */
async function turnOff(context: CryptoContext): Promise<IpcResult> {
  const { engine, published, historyWipe, captureRules, held } = context.sync
  try {
    const account = await ensureSignedIn(context)
    if (!account) return { ok: false, error: 'Sign in first' }
    const { userId, documents } = account
    // A locked device can open nothing of it. Turning encryption off there is the way out for those who lost their key.
    const left = held.key && (await bringEverythingHome(context))
    if (left) return { ok: false, error: refusal(left) }
    if (!isSignedIn(context, userId)) return { ok: false, error: 'Sign in first' }
    // Rules that somebody without the key has written would be taken for the user's from now on.
    if (held.key) await captureRules.confirmRules()
    const key = context.keyFile.find(userId)?.key ?? null
    engine.disable()
    try {
      // First the mark, or another device could set encryption up again in between.
      await documents.set(optOutPath(userId), { at: Date.now(), deviceId: getDeviceId() })
      await documents.delete(keywrapPath(userId))
      if (key) await openSharedDocuments(context, userId, key)
    } catch (error) {
      startSync(context)
      throw error
    }
    context.stopBlockedWatch()
    // Before anything goes: after a quit in the middle the next start sends the history.
    await historyWipe.sendAllAgain(userId)
    forgetEncryption(context, userId)
    await historyWipe.wipeCloudHistory(key)
    context.stopLockedHandoffWatch()
    published.emitState({ e2ee: 'off' })
    startSync(context)
    return { ok: true }
  } catch (error) {
    return { ok: false, error: shownText(error, 'Failed to disable E2EE') }
  }
}

/** Fetching can take minutes: further calls meanwhile share the one run. */
export function disableE2ee(context: CryptoContext): Promise<IpcResult> {
  context.turningOff ??= turnOff(context).finally(() => (context.turningOff = null))
  return context.turningOff
}
