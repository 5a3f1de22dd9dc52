import { useRef, useState } from 'react'
import type { SyncState } from '../../packages/shared/sync-records.ts'
import { core, errorText } from '../bridge/vellumate.ts'
import { useAppStore } from '../store/app-store.ts'

export type SignInMode = 'signin' | 'signup'

/** Why an attempt at the account failed, for the user; empty when the user gave it up. */
export function friendlyAuthError(error: unknown, otherwise: string): string {
  const said = errorText(error, '')
  return /popup-closed-by-user|cancelled-popup-request/.test(said) ? '' : said || otherwise
}

/** Selects the field of a form that such a failure is about; none when it is about neither. */
export const fieldOfAuthError = (said: string | null) =>
  /password/i.test(said ?? '') ? '[type="password"]' : /email/i.test(said ?? '') ? '[type="email"]' : undefined

/** The first sign-in leads on to the part of the introduction that is about syncing. */
async function markFirstSignIn() {
  const { settings } = core()
  const { hasSignedIn } = await settings.get()
  if (hasSignedIn) return
  useAppStore.getState().setSettings(await settings.update({ hasSignedIn: true, hasOnboarded: false }))
}

async function finish(state: SyncState): Promise<void> {
  if (!state.userId) throw new Error(state.error || 'Sign in did not finish. Try again.')
  await markFirstSignIn()
}

/** By then the browser shows its page, or the user has closed it, which nobody tells. */
const OPENING_MS = 4000

/** Signing in from a screen. While the browser waits for the user, every way stays open here: the newest one counts. */
export function useSigningIn() {
  const [stage, setStage] = useState<'opening' | 'signing in' | null>(null)
  const [error, setError] = useState<string | null>(null)
  const newest = useRef(0)

  /** Returns whether somebody is signed in by it. */
  async function attempt(signIn: (isNewest: () => boolean) => Promise<boolean>, otherwise: string) {
    const own = ++newest.current
    const isNewest = () => own === newest.current
    setError(null)
    try {
      return await signIn(isNewest)
    } catch (reason) {
      if (isNewest()) setError(friendlyAuthError(reason, otherwise) || null)
      return false
    } finally {
      if (isNewest()) setStage(null)
    }
  }

  async function withGoogle(): Promise<boolean> {
    if (stage === 'signing in') return false
    setStage('opening')
    return attempt(async (isNewest) => {
      const { getGoogleTokens, signInWithGoogle } = core().sync
      const timer = setTimeout(() => isNewest() && setStage(null), OPENING_MS)
      const { idToken, accessToken } = await getGoogleTokens().finally(() => clearTimeout(timer))
      if (!isNewest()) return false
      setStage('signing in')
      await finish(await signInWithGoogle(idToken, accessToken))
      return true
    }, 'Sign in failed')
  }

  async function withEmail(
    mode: SignInMode,
    email: string,
    password: string,
    otherwise = 'Sign in failed',
  ): Promise<boolean> {
    if (stage === 'signing in') return false
    setStage('signing in')
    return attempt(async () => {
      const { signIn, signUp } = core().sync
      await finish(await (mode === 'signin' ? signIn : signUp)(email, password))
      return true
    }, otherwise)
  }
  return { stage, error, setError, withGoogle, withEmail }
}
