/** What the pages can ask of the account's encryption; its results already have the form that they expect. */
import { join } from 'node:path'
import { appFolders } from '../../platform/folders.ts'
import { writeWholeFile } from '../core/whole-files.ts'
import type { CoreServices } from '../services/core-services.ts'
import { attempt } from './attempt.ts'
import type { RequestHandlers } from './bridge-transport.ts'

const TEXT = [{ name: 'Text', extensions: ['txt'] }]

const keyFile = ({ key, keyId }: { key: string; keyId: string }) => `Vellumate encryption key

Key: ${key}
Key ID: ${keyId}

Keep this file safe. Anyone with this key can read your synced clips.
`

export function encryptionHandlers({ desktop, syncEngine }: Pick<CoreServices, 'desktop' | 'syncEngine'>) {
  const { encryption } = syncEngine
  const { qrLink } = encryption
  return {
    'e2ee:status': () => syncEngine.getState().e2ee,
    'e2ee:exportKey': () => encryption.exportSyncKey(),
    'e2ee:saveKey': (asking) =>
      attempt('The key could not be saved', async () => {
        const key = encryption.exportSyncKey()
        if (!key) throw new Error('The key is not available on this computer. Unlock encryption first.')
        const defaultPath = join(appFolders().documents, 'Vellumate Encryption Key.txt')
        const path = await desktop.dialogs.saveFile(
          { title: 'Save Encryption Key', defaultPath, filters: TEXT },
          asking,
        )
        // Readable by its owner alone.
        if (path) writeWholeFile(path, keyFile(key))
        return { saved: path !== undefined }
      }),
    'e2ee:setup': () => attempt('E2EE setup failed', () => encryption.setupE2ee()),
    'e2ee:ackRecovery': () => {
      encryption.ackE2eeRecovery()
      return { ok: true }
    },
    'e2ee:unlock': (_asking, typedCode) => encryption.unlockE2ee(typedCode),
    'e2ee:rotateRecovery': () => encryption.rotateE2eeRecoveryCode(),
    'e2ee:disable': () => encryption.disableE2ee(),
    'e2ee:continueWithoutEncryption': () => encryption.continueWithoutEncryption(),

    'e2ee:reviewDevice': (_asking, requestId) => encryption.reviewDeviceRequest(requestId),
    'e2ee:approveDevice': (_asking, requestId, shownCode) => encryption.approveDeviceRequest(requestId, shownCode),
    'e2ee:denyDevice': (_asking, requestId) => encryption.denyDeviceRequest(requestId),
    'e2ee:denyAllDevices': () => encryption.denyAllDeviceRequests(),
    'e2ee:confirmHandoff': (_asking, accept) => encryption.confirmDeviceHandoff(accept),
    'e2ee:retryHandoff': () => {
      encryption.retryDeviceHandoff()
      return { ok: true }
    },

    'e2ee:qrLinkStart': (_asking, role) => (role === 'request' ? qrLink.startRequest() : qrLink.startGrant()),
    'e2ee:qrLinkApprove': () => qrLink.approve(),
    'e2ee:qrLinkDecline': () => qrLink.decline(),
    'e2ee:qrLinkCancel': () => qrLink.cancel(),
    'e2ee:qrLinkGetState': () => qrLink.getState(),
  } satisfies Partial<RequestHandlers>
}
