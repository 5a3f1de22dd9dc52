import type { ItemMetadata } from './clip.ts'

/** The clip that keeps the account's recovery code at hand. It never leaves this device, in any form. */
export const isRecoveryCodeClip = (metadata: ItemMetadata): boolean => metadata.vellumateRecoveryCode === true

/** Shown when the user tries to send it somewhere. */
export const RECOVERY_CODE_STAYS = 'Your recovery code never leaves this device.'

/** Of the clip that an older version kept; each account's own clip has an id that begins so. */
export const RECOVERY_CLIP_ID = 'vellumate-e2ee-recovery-code'

/** Of a code that another device has replaced: it opens nothing any more. */
export const EARLIER_RECOVERY_CODE = 'Earlier recovery code'

export const E2EE_RECOVERY_CLIP = {
  type: 'text',
  title: 'Vellumate recovery code',
  preview: 'End-to-end encryption recovery code — search "recovery" to find this',
  sourceApp: 'Vellumate',
  isPinned: true,
  metadata: { vellumateRecoveryCode: true, sensitive: true },
} as const
