import { getDeviceName } from '../core/device-identity.ts'
import { createCryptoContext, type CryptoContext, letGoOfKey, signedIn } from './crypto-context.ts'
import type { Encryption } from './encryption.ts'
import { accountRequiresEncryption, recallEncryption } from './key-gate.ts'
import { createGrantor } from './linking/grantor.ts'
import { createQrLinkController } from './linking/qr-link-controller.ts'
import { createRequester } from './linking/requester.ts'
import { createLoadDecision } from './load-decision.ts'
import { sealExistingDocuments } from './seal-existing.ts'
import { isE2eeOptedOut, setupE2ee } from './set-up.ts'
import type { SyncedAccount } from './synced-account.ts'
import { disableE2ee } from './turn-off.ts'
import {
  changeAccountPassword,
  ensurePasswordWrapper,
  exportSyncKey,
  rotateE2eeRecoveryCode,
  unlockE2ee,
  unlockPasswordWrapper,
} from './unlock.ts'

/** The account's encryption, for one run of the program. */
export function createEncryption(sync: SyncedAccount): Encryption {
  const context: CryptoContext = Object.assign(createCryptoContext(sync), {
    blockE2ee: (...reason: Parameters<CryptoContext['blockE2ee']>) => load.blockE2ee(...reason),
    stopBlockedWatch: () => load.stopBlockedWatch(),
    startLockedHandoffWatch: () => requester.startLockedHandoffWatch(),
    stopLockedHandoffWatch: () => requester.stopLockedHandoffWatch(),
  })
  const load = createLoadDecision(context)
  const requester = createRequester(context)
  const grantor = createGrantor(context)
  const qrLink = createQrLinkController({
    account: () => signedIn(context),
    encryption: () => sync.published.get(),
    grantableKey() {
      const exported = exportSyncKey(context)
      return exported && { key: Buffer.from(exported.key, 'base64'), keyId: exported.keyId }
    },
    installKey: requester.installLinkedDeviceKey,
    deviceName: getDeviceName,
    onState: (state) => sync.callbacks().qrLinkState(state),
  })
  /** With an account, the function for it; all of these work on the one context. */
  const on =
    <Arguments extends unknown[], Answer>(run: (context: CryptoContext, ...args: Arguments) => Answer) =>
    (...args: Arguments): Answer =>
      run(context, ...args)

  return {
    qrLink,
    exportSyncKey: on(exportSyncKey),
    setupE2ee: on(setupE2ee),
    ackE2eeRecovery: () => sync.published.emitState({ e2eeRecoveryCode: null }),
    unlockE2ee: on(unlockE2ee),
    rotateE2eeRecoveryCode: on(rotateE2eeRecoveryCode),
    disableE2ee: on(disableE2ee),
    continueWithoutEncryption: load.continueWithoutEncryption,
    changeAccountPassword: on(changeAccountPassword),

    reviewDeviceRequest: grantor.reviewDeviceRequest,
    approveDeviceRequest: grantor.approveDeviceRequest,
    denyDeviceRequest: grantor.denyDeviceRequest,
    denyAllDeviceRequests: grantor.denyAllDeviceRequests,
    startListeningDeviceRequests: grantor.startListeningDeviceRequests,
    stopListeningDeviceRequests: grantor.stopListeningDeviceRequests,
    confirmDeviceHandoff: requester.confirmDeviceHandoff,
    retryDeviceHandoff: requester.retryDeviceHandoff,
    stopLockedHandoffWatch: requester.stopLockedHandoffWatch,

    loadE2ee: load.loadE2ee,
    recallEncryption: on(recallEncryption),
    isE2eeOptedOut: on(isE2eeOptedOut),
    accountRequiresEncryption: on(accountRequiresEncryption),
    scheduleE2eeLoadRetry: load.scheduleE2eeLoadRetry,
    clearE2eeLoadRetry: load.clearE2eeLoadRetry,
    isE2eeLoadRetryScheduled: load.isE2eeLoadRetryScheduled,
    resetKeystoreRetries: load.resetKeystoreRetries,
    watchKeywrap: load.watchKeywrap,
    recoverFromBlockedWrite: load.recoverFromBlockedWrite,
    encryptExistingPlaintextCloud: (userId) => sealExistingDocuments(context, userId),
    unlockPasswordWrapper: on(unlockPasswordWrapper),
    ensurePasswordWrapper: on(ensurePasswordWrapper),

    bindKeyTo(userId) {
      const { held } = sync
      if (held.owner !== userId) letGoOfKey(context)
      held.owner = userId
    },
    forgetAccount() {
      load.stopBlockedWatch()
      grantor.stopListeningDeviceRequests()
      requester.stopLockedHandoffWatch()
      context.keyFile.clear()
      letGoOfKey(context)
      sync.held.owner = null
    },
    flushPendingSeal: () => context.keyFile.flushPendingSeal(),
    getLocalSyncKeyReadError() {
      const { readError } = context.keyFile
      return readError && new Error(readError)
    },
  }
}
