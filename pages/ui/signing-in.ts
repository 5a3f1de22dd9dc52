import type { SyncState } from '../../packages/shared/sync-records.ts'
import { core, errorText } from '../bridge/vellumate.ts'
import { useAppStore } from '../store/app-store.ts'

export type SignInMode = 'signin' | 'signup'

/** Why an attempt at the account failed, for the user; empty when the user gave it up. */
export function friendlyAuthError(error: unknown, otherwise = 'Sign in failed. Try again.'): string {
  const said = errorText(error, '')
  return /popup-closed-by-user|cancelled-popup-request/.test(said) ? '' : said || otherwise
}

/** The first sign-in leads on to the part of the introduction that is about syncing. */
async function markFirstSignIn() {
  const { settings } = core()
  const { hasSignedIn } = await settings.get()
  if (hasSignedIn) return
  useAppStore.getState().setSettings(await settings.update({ hasSignedIn: true, hasOnboarded: false }))
}

async function finish(state: SyncState): Promise<SyncState> {
  if (!state.userId) throw new Error(state.error || 'Sign in did not finish. Try again.')
  await markFirstSignIn()
  return state
}

export async function signInWithEmail(mode: SignInMode, email: string, password: string): Promise<SyncState> {
  const { signIn, signUp } = core().sync
  return finish(await (mode === 'signin' ? signIn : signUp)(email, password))
}

/** The user chooses the account in the system's browser; a window closed there rejects like any failure. */
export async function signInWithGoogle(): Promise<SyncState> {
  const { getGoogleTokens, signInWithGoogle: signIn } = core().sync
  const { idToken, accessToken } = await getGoogleTokens()
  return finish(await signIn(idToken, accessToken))
}
