import { createStoredSignIn } from '../../core/stored-sign-in.ts'
import type { SyncContext } from '../sync-context.ts'
import { libraryAccount } from './last-account.ts'

/**
 * The account that changes wait for while sync cannot run: also one whose sign-in has not been restored yet, or whose
 * session has ended.
 */
export const waitingAccount = ({ session, secrets }: Pick<SyncContext, 'session' | 'secrets'>): string | null =>
  session.user?.uid ?? createStoredSignIn(secrets).getStoredAuth()?.uid ?? libraryAccount()
