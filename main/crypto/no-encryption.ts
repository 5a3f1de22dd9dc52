import { QR_LINK_IDLE } from '../../packages/shared/sync-records.ts'
import type { EncryptionOperations } from './encryption.ts'

const refuse = async () => ({ ok: false, error: 'Sign in first' }) as const
const refuseLink = async () => ({ ok: false, error: 'Sign in to Vellumate first.' }) as const
const nothingWaits = { ok: false, error: 'Nothing is waiting for approval.' } as const

/** Keys belong to an account: a program without one has none to show, to unlock or to hand on. */
export const NO_ENCRYPTION: EncryptionOperations = {
  qrLink: {
    startGrant: refuseLink,
    startRequest: refuseLink,
    approve: async () => nothingWaits,
    decline: () => nothingWaits,
    cancel: () => ({ ok: true }),
    authChanged() {},
    getState: () => QR_LINK_IDLE,
  },
  exportSyncKey: () => null,
  setupE2ee: () => Promise.reject(new Error('Sign in to enable E2EE sync')),
  ackE2eeRecovery() {},
  unlockE2ee: refuse,
  rotateE2eeRecoveryCode: refuse,
  disableE2ee: refuse,
  continueWithoutEncryption: refuse,
  reviewDeviceRequest: refuse,
  approveDeviceRequest: refuse,
  denyDeviceRequest: refuse,
  denyAllDeviceRequests: refuse,
  confirmDeviceHandoff: refuse,
  retryDeviceHandoff() {},
  changeAccountPassword: refuse,
}
