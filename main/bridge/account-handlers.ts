/** Account and sync. The sync engine does the work; here its results get the form that the pages expect. */
import type { DesktopWindow } from '../../platform/windows.ts'
import { getGoogleTokens } from '../core/google-sign-in.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import type { CoreServices } from '../services/core-services.ts'
import { attempt } from './attempt.ts'
import * as backend from './backend-requests.ts'
import type { RequestHandlers } from './bridge-transport.ts'
import type { SettingsChanges } from '../services/settings-changes.ts'
import { pushRetentionToCloud } from '../services/settings-effects.ts'

type AccountServices = Pick<CoreServices, 'desktop' | 'syncEngine' | 'overlay' | 'settingsWindow'>

export function accountHandlers(services: AccountServices, { broadcastSettings }: SettingsChanges) {
  const { desktop, syncEngine, overlay, settingsWindow } = services

  /** Stores whether the user wants sync, once the engine has followed; every window shows it. */
  function noteSync(cloudSyncEnabled: boolean) {
    broadcastSettings(updateSettings({ cloudSyncEnabled }))
  }

  /** What follows each way of signing in; rejects with the reason when nobody could be. */
  async function signIn(asking: DesktopWindow, attemptSignIn: () => Promise<void>, enablesSync: boolean) {
    await attemptSignIn()
    noteSync(true)
    if (!enablesSync) await syncEngine.enable()
    pushRetentionToCloud(services, getSettings())
    if (asking !== settingsWindow.getSettingsWindow()) await overlay.showOverlay(getSettings())
    return syncEngine.getState()
  }

  return {
    'history:accountRetention': () => syncEngine.getAccountRetention(),
    'sync:getState': () => syncEngine.getState(),
    'sync:signIn': (asking, email, password) => signIn(asking, () => syncEngine.signIn(email, password), false),
    'sync:signUp': (asking, email, password) => signIn(asking, () => syncEngine.signUp(email, password), false),
    'sync:getGoogleTokens': () => getGoogleTokens((url) => desktop.dialogs.openExternal(url)),
    'sync:signInWithGoogle': (asking, idToken, accessToken) =>
      signIn(asking, () => syncEngine.signInWithGoogle(idToken, accessToken), true),
    'sync:signInWithApple': (asking, idToken, rawNonce) =>
      signIn(asking, () => syncEngine.signInWithApple(idToken, rawNonce), true),
    'sync:signOut': async () => {
      syncEngine.encryption.qrLink.authChanged(null)
      await syncEngine.signOut()
      noteSync(false)
      return syncEngine.getState()
    },
    'sync:enable': async () => {
      await syncEngine.enable()
      noteSync(true)
      pushRetentionToCloud(services, getSettings())
      return syncEngine.getState()
    },
    'sync:disable': () => {
      syncEngine.disable()
      noteSync(false)
      return syncEngine.getState()
    },
    'sync:resync': async () => {
      await syncEngine.resync()
      return syncEngine.getState()
    },

    'account:changePassword': (_asking, currentPassword, newPassword) =>
      syncEngine.encryption.changeAccountPassword(currentPassword, newPassword),
    'account:deletionStatus': () =>
      attempt('Status failed', async () => ({ status: await backend.getAccountDeletionStatus() })),
    'account:requestDeletion': () => attempt('Deletion request failed', backend.requestAccountDeletion),
    'account:cancelDeletion': () => attempt('Cancel failed', backend.cancelAccountDeletion),
    'billing:mobileSignInToken': () =>
      attempt('Token failed', async () => ({ token: await backend.getMobileSignInToken() })),
  } satisfies Partial<RequestHandlers>
}
