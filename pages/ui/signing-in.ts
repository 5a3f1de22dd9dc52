import type { SyncState } from '../../packages/shared/sync-records.ts'
import { core, errorText } from '../bridge/vellumate.ts'

export type SignInMode = 'signin' | 'signup'

/** What the identity service's error codes mean to the user. */
const AUTH_MESSAGES: Partial<Record<string, string>> = {
  'auth/wrong-password': "That email and password don't match.",
  'auth/invalid-credential': "That email and password don't match.",
  'auth/invalid-login-credentials': "That email and password don't match.",
  'auth/user-not-found': 'No Vellumate account uses that email.',
  'auth/email-already-in-use': 'An account already uses that email. Sign in instead.',
  'auth/weak-password': 'Use a password with at least 6 characters.',
  'auth/invalid-email': 'Check the email address.',
  'auth/network-request-failed': "You're offline. Check your connection and try again.",
  'auth/too-many-requests': 'Too many tries. Wait a minute, then try again.',
  'auth/requires-recent-login': 'For your security, sign out and back in, then try again.',
}

/** Why an attempt at the account failed, for the user; empty when the user gave it up. */
export function friendlyAuthError(error: unknown, otherwise = 'Sign in failed. Try again.'): string {
  const said = errorText(error, '')
  if (/popup-closed-by-user|cancelled-popup-request/.test(said)) return ''
  const code = /auth\/[a-z-]+/.exec(said)?.[0]
  return (code && AUTH_MESSAGES[code]) || said || otherwise
}

/** The first sign-in leads on to the part of the introduction that is about syncing. */
async function markFirstSignIn() {
  const { settings } = core()
  const { hasSignedIn } = await settings.get()
  if (!hasSignedIn) await settings.update({ hasSignedIn: true, hasOnboarded: false })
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
