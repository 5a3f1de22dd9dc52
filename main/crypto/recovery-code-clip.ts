import { E2EE_RECOVERY_CLIP, EARLIER_RECOVERY_CODE, RECOVERY_CLIP_ID } from '../../packages/shared/recovery-clip.ts'
import type { CryptoContext } from './crypto-context.ts'
import { normalizeRecoveryCode } from './envelopes.ts'
import { type Keywrap, unwrapWith } from './keywrap.ts'

/** Each account that signs in here has its own: the code may be all that still opens the key of one that is signed out. */
export const recoveryClipId = (userId: string): string => `${RECOVERY_CLIP_ID}-${userId}`

/** Keeps the newest code at hand, pinned in the history of this device. The clip never leaves it. */
export function archiveRecoveryCodeToHistory(
  { sync }: Pick<CryptoContext, 'sync'>,
  userId: string,
  recoveryCode: string,
): void {
  const now = Date.now()
  const id = recoveryClipId(userId)
  try {
    sync.library.deleteItem(id)
    sync.library.upsertItem({
      ...E2EE_RECOVERY_CLIP,
      id,
      content: recoveryCode,
      createdAt: now,
      updatedAt: now,
    })
  } catch (error) {
    // The code is shown anyway: the user can write it down.
    console.warn('[e2ee] the recovery code could not be kept in the history:', (error as Error).message)
  }
}

/** For a code that could not be shown when it was made. */
export function showArchivedRecoveryCode({ sync }: Pick<CryptoContext, 'sync'>, userId: string): void {
  const e2eeRecoveryCode = sync.library.getItem(recoveryClipId(userId))?.content
  if (e2eeRecoveryCode) sync.published.emitState({ e2eeRecoveryCode })
}

/**
 * Names the kept code by whether it still opens the account's key: another device may have issued a new one. That takes a
 * fifth of a second, so it is tried once for each key document.
 */
export function judgeKeptRecoveryCode({ sync }: Pick<CryptoContext, 'sync'>, userId: string, keywrap: Keywrap): void {
  const { library, published } = sync
  const id = recoveryClipId(userId)
  try {
    // Older versions kept one code, of whatever account.
    const clip = library.getItem(id) ?? library.getItem(RECOVERY_CLIP_ID)
    if (!clip || clip.metadata.triedOn === keywrap.salt) return
    const { content } = clip
    const isCurrent = unwrapWith(normalizeRecoveryCode(content), keywrap) !== null
    const title = isCurrent ? E2EE_RECOVERY_CLIP.title : EARLIER_RECOVERY_CODE
    library.mergeItemMetadata(clip.id, { triedOn: keywrap.salt })
    if (isCurrent && clip.id !== id) {
      library.deleteItem(clip.id)
      library.upsertItem({ ...clip, id, title })
    } else if (title === clip.title) return
    else library.setItemTitle(clip.id, title)
    if (!isCurrent && published.get().e2eeRecoveryCode === content) published.emitState({ e2eeReplacedCode: content })
    sync.callbacks().remoteRefresh()
  } catch (error) {
    // The program may be about to end, its library closed.
    console.warn('[e2ee] the kept recovery code could not be tried:', (error as Error).message)
  }
}
