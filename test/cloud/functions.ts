import type { Account } from './accounts.ts'
import { Refusal } from './documents.ts'
import type { Objects } from './objects.ts'

export type Callable = (data: unknown, account: Account | null) => unknown

const DAY_MS = 24 * 3_600_000

interface AiQuestion {
  action?: string
  text?: string
  prompt?: string
  image?: string
}

/** Answers in the place of a model, badly where the text asks for it. */
function answerAsAi({ action = '', text, prompt, image }: AiQuestion): string {
  const read = text ?? prompt ?? (image ? 'a picture' : '')
  const [wish] = /\bAI (?:fails|is used up|says nothing|attacks)\b/.exec(read) ?? []
  if (wish === 'AI fails') throw new Refusal('INTERNAL', 'The model did not answer.')
  if (wish === 'AI is used up') throw new Refusal('RESOURCE_EXHAUSTED', 'Daily AI limit reached.')
  if (wish === 'AI says nothing') return ''
  if (wish === 'AI attacks') return '<img src=x onerror=alert(1)> [click](javascript:alert(1)) \u202Etxt.exe'
  const words = read.match(/\p{L}{4,}/gu) ?? []
  if (action === 'classify') return 'no'
  if (action === 'caption') return 'A sample picture | sample, picture | '
  if (action === 'enrich')
    return JSON.stringify({ summary: `About ${words.slice(0, 5).join(' ')}`, topics: words.slice(0, 3) })
  return `Sample answer to “${action}”: ${read.slice(0, 200)}`
}

/** What the backend's functions do for a program; tests add their own or put others in their place. */
export function backendFunctions(objects: Objects, origin: string): Record<string, Callable> {
  const deletions = new Map<string, { state: string; scheduledFor: number; requestedAt: number }>()
  const signedIn = (account: Account | null) => {
    if (!account) throw new Refusal('UNAUTHENTICATED', 'Sign in first.')
    return account.uid
  }
  return {
    trackEvent: () => null,
    saveOnboardingAnswers: () => null,
    getMyAffiliate: () => null,
    aiComplete(question, account) {
      signedIn(account)
      return { text: answerAsAi(question as AiQuestion) }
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
