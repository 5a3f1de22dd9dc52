import type { Account } from './accounts.ts'
import { Refusal } from './documents.ts'
import type { Objects } from './objects.ts'

export type Callable = (data: unknown, account: Account | null) => unknown

const DAY_MS = 24 * 3_600_000

/** What the backend's functions do for a program; tests add their own or put others in their place. */
export function backendFunctions(objects: Objects, origin: string): Record<string, Callable> {
  const deletions = new Map<string, { state: string; scheduledFor: number; requestedAt: number }>()
  const signedIn = (account: Account | null) => {
    if (!account) throw new Refusal('UNAUTHENTICATED', 'Sign in first.')
    return account.uid
  }
  return {
    trackEvent: () => null,
    getMyAffiliate: () => null,
    aiComplete(_, account) {
      signedIn(account)
      throw new Refusal('UNIMPLEMENTED', 'The cloud for trying out has no AI.')
    },
    getLaunchMode: () => ({ waitlistMode: false, mobileWaitlistMode: false, affiliatesEnabled: false }),
    createFeedbackPost: () => ({ id: 'post-1' }),
    submitFeedbackCapture: () => ({ id: 'report-1' }),
    createMobileSignInToken: (_, account) => ({ token: `phone-${signedIn(account)}` }),
    getAccountDeletionStatus: (_, account) => deletions.get(signedIn(account)) ?? null,
    requestAccountDeletion(_, account) {
      const now = Date.now()
      const deletion = { state: 'pending', scheduledFor: now + 7 * DAY_MS, requestedAt: now }
      deletions.set(signedIn(account), deletion)
      return deletion
    },
    cancelAccountDeletion: (_, account) => void deletions.delete(signedIn(account)),
    createDownloadUrl(data) {
      const { storagePath } = data as { storagePath: string }
      const size = objects.stored.get(storagePath)?.bytes.length
      if (size === undefined) throw new Refusal('NOT_FOUND', 'There is no such file.')
      return { url: objects.link(origin, storagePath), size }
    },
  }
}
