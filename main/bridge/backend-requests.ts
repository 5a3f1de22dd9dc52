/** What the settings, the account menu and the onboarding ask of the cloud's functions. */
import { APP_VERSION } from '../../packages/shared/app-constants.ts'
import { DEFAULT_LAUNCH_CONFIG, parseLaunchConfig } from '../../packages/shared/launch-config.ts'
import type {
  AccountDeletionStatus,
  FeedbackCapture,
  FeedbackPost,
  IpcResult,
  LaunchConfig,
} from '../../packages/shared/vellumate-api.ts'
import type { AppInfo } from '../../platform/app.ts'
import { callBackend, readBackendDocument } from '../core/backend-functions.ts'
import { isBackendConfigured } from '../core/configuration.ts'
import { getDeviceName } from '../core/device-identity.ts'
import { getPendingReferral } from '../core/referral.ts'
import { attempt } from './attempt.ts'

const OS_LABELS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' }

/** From what kind of desktop a message to us comes. */
export function buildDesktopCaptureContext(
  { platform, locale, timeZone }: Pick<AppInfo, 'platform' | 'locale' | 'timeZone'>,
  { url, screen, userAgent }: Pick<FeedbackCapture, 'url' | 'screen' | 'userAgent'>,
) {
  return {
    platform: 'desktop',
    appVersion: APP_VERSION,
    userAgent: userAgent.slice(0, 512),
    browser: 'Vellumate desktop',
    os: OS_LABELS[platform] ?? platform,
    deviceName: getDeviceName(),
    locale,
    timezone: timeZone,
    url: url.slice(0, 512),
    screen: screen.slice(0, 24),
  }
}

async function send(name: string, data: object, failure: string): Promise<IpcResult<{ id: string }>> {
  const answer = await attempt(failure, async () => ({ id: (await callBackend<{ id: string }>(name, data)).id }))
  if (!answer.ok) console.warn(`[feedback] ${failure}`, answer.error)
  return answer
}

export const createFeedback = (input: FeedbackPost) =>
  send('createFeedbackPost', { ...input, platform: 'desktop' }, 'create failed:')

export const submitFeedbackCapture = (app: AppInfo, input: FeedbackCapture) => {
  const { category, description, whyItMatters } = input
  const context = buildDesktopCaptureContext(app, input)
  return send('submitFeedbackCapture', { category, description, whyItMatters, context }, 'capture failed:')
}

export async function requestAccountDeletion(): Promise<{ scheduledFor: number; requestedAt: number }> {
  const answer = await callBackend<Partial<AccountDeletionStatus> | null>('requestAccountDeletion')
  if (!answer?.scheduledFor) throw new Error('Could not schedule account deletion.')
  return { scheduledFor: answer.scheduledFor, requestedAt: answer.requestedAt ?? Date.now() }
}

export async function getAccountDeletionStatus(): Promise<AccountDeletionStatus> {
  const answer = await callBackend<AccountDeletionStatus | null>('getAccountDeletionStatus')
  return answer ?? { state: 'none', scheduledFor: null, requestedAt: null }
}

export const cancelAccountDeletion = () => callBackend<void>('cancelAccountDeletion')

/** Signs the user's phone in, once; the pairing guide shows it as a QR code. */
export async function getMobileSignInToken(): Promise<string> {
  const answer = await callBackend<{ token?: unknown } | null>('createMobileSignInToken')
  if (typeof answer?.token !== 'string' || !answer.token)
    throw new Error('Could not create a sign-in token. Are you signed in?')
  return answer.token
}

export const getMyAffiliate = () =>
  callBackend<{ enabled?: boolean; profile?: { code?: string } | null }>('getMyAffiliate')

/** Tells of a new account and who invited it. */
export const recordDesktopSignup = (displayName?: string) =>
  callBackend<void>('recordSignup', { displayName: displayName ?? null, ref: getPendingReferral() })

/** Never rejects. */
export async function saveOnboardingAnswers(answers: Record<string, unknown>): Promise<void> {
  if (!isBackendConfigured) return
  await callBackend('saveOnboardingAnswers', { ...answers, platform: 'desktop' }).catch((error: Error) =>
    console.warn('[onboarding] the answers were not sent:', error.message),
  )
}

/** Never rejects. */
export async function getLaunchConfig(): Promise<LaunchConfig> {
  const document = await readBackendDocument('config/launch').catch(() => null)
  if (document) return parseLaunchConfig(document)
  try {
    return parseLaunchConfig(await callBackend('getLaunchMode', {}))
  } catch {
    return { ...DEFAULT_LAUNCH_CONFIG } // There is no cloud, or it cannot be reached.
  }
}
