import { E2EE_RECOVERY_CLIP, RECOVERY_CLIP_ID } from '../../packages/shared/recovery-clip.ts'
import type { CryptoContext } from './crypto-context.ts'

/** Keeps the newest code at hand, pinned in the history of this device. The clip never leaves it. */
export function archiveRecoveryCodeToHistory({ sync }: Pick<CryptoContext, 'sync'>, recoveryCode: string): void {
  const now = Date.now()
  try {
    sync.library.deleteItem(RECOVERY_CLIP_ID)
    sync.library.upsertItem({
      ...E2EE_RECOVERY_CLIP,
      id: RECOVERY_CLIP_ID,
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
export function showArchivedRecoveryCode({ sync }: Pick<CryptoContext, 'sync'>): void {
  const e2eeRecoveryCode = sync.library.getItem(RECOVERY_CLIP_ID)?.content
  if (e2eeRecoveryCode) sync.published.emitState({ e2eeRecoveryCode })
}
