import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import type { OnboardingTrack } from '../store/app-store.ts'

export const ONBOARDING_STEP_LABELS = {
  welcome: 'Welcome',
  climax: 'Copy a sample',
  security: 'Your data stays private',
  q_pain: 'Clipboard pain',
  ai_demo: 'AI demo',
  capture_mode: 'Capture mode',
  setup_prefs: 'Preferences',
  permissions: 'Permissions',
  everywhere: 'Sign in',
  done: 'All set',
  profile: 'Your name',
  q_copies: 'What you copy',
  q_frequency: 'Copy frequency',
  q_devices: 'Devices',
  q_team: 'Team',
  pain_detail: 'Pain detail',
  q_heard: 'Where you heard about us',
  reflect: 'Your plan',
  prime_value: 'Value',
} as const

export type OnboardingStepId = keyof typeof ONBOARDING_STEP_LABELS

type Steps = readonly OnboardingStepId[]

export const FIRST_RUN_STEPS_MAC: Steps = [
  'welcome',
  'climax',
  'security',
  'q_pain',
  'ai_demo',
  'capture_mode',
  'setup_prefs',
  'permissions',
  'everywhere',
  'done',
]
/** Elsewhere pasting needs no permission. */
export const FIRST_RUN_STEPS: Steps = FIRST_RUN_STEPS_MAC.filter((id) => id !== 'permissions')
/** After the first sign-in. */
export const SYNC_STEPS: Steps = [
  'profile',
  'q_copies',
  'q_frequency',
  'q_devices',
  'q_team',
  'pain_detail',
  'q_heard',
  'reflect',
  'prime_value',
]

export const QUESTION_STEPS: Steps = ['profile', 'q_copies', 'q_devices', 'q_pain', 'q_frequency', 'q_team']
export const OPTIONAL_STEPS: Steps = ['pain_detail', 'q_heard']

/** Without a cloud nothing leaves the device, there is no AI to show and nothing to sign in to. */
const CLOUD_STEPS: Steps = ['security', 'ai_demo', 'everywhere']

interface StepOptions {
  isMac: boolean
  hasAccounts: boolean
}

export function onboardingStepsFor(track: OnboardingTrack, { isMac, hasAccounts }: StepOptions): Steps {
  if (track === 'sync') return SYNC_STEPS
  const steps = isMac ? FIRST_RUN_STEPS_MAC : FIRST_RUN_STEPS
  return hasAccounts ? steps : steps.filter((id) => !CLOUD_STEPS.includes(id))
}

/** 0 for a step that belongs to another track. */
export const indexOfOnboardingStep = (steps: Steps, id: string | undefined) =>
  Math.max(0, steps.indexOf(id as OnboardingStepId))

/** The answer that each question waits for. */
function answerTo(id: OnboardingStepId, answers: OnboardingAnswers): unknown {
  switch (id) {
    case 'profile':
      return answers.name?.trim()
    case 'q_copies':
      return answers.mostlyCopies?.length
    case 'q_frequency':
      return answers.frequency
    case 'q_devices':
      return answers.deviceCount
    case 'q_team':
      return answers.team
    case 'q_pain':
      return answers.biggestPain?.length
    case 'q_heard':
      return answers.heardAbout?.option
    default:
      return null
  }
}

/** Moving forward skips such steps. */
export const alreadyAnswered = (id: OnboardingStepId, answers: OnboardingAnswers) => Boolean(answerTo(id, answers))

export const canContinueOnboardingStep = (id: OnboardingStepId, answers: OnboardingAnswers) =>
  !QUESTION_STEPS.includes(id) || alreadyAnswered(id, answers)

const SKIPPABLE: Steps = ['climax', 'ai_demo', 'permissions', ...OPTIONAL_STEPS]

/** The labels of a step's buttons; null for a button that it does not have. */
export function onboardingFooter(id: OnboardingStepId): { primary: string | null; skip: string | null } {
  if (id === 'everywhere') return { primary: null, skip: 'Maybe later' }
  if (id === 'done') return { primary: 'Start using Vellumate', skip: null }
  return { primary: 'Continue', skip: SKIPPABLE.includes(id) ? 'Skip' : null }
}

/** Where a move leads. Only forward moves skip answered steps, and never the last one. */
export function advanceOnboardingIndex(
  steps: Steps,
  current: number,
  delta: number,
  answers: OnboardingAnswers,
  { skipAnswered = true } = {},
): number {
  const last = steps.length - 1
  let next = current + delta
  if (skipAnswered && delta > 0) while (next < last && alreadyAnswered(steps[next]!, answers)) next++
  return Math.max(0, Math.min(next, last))
}
