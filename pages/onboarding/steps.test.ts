import { expect, it } from 'vitest'
import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import {
  advanceOnboardingIndex,
  canContinueOnboardingStep,
  indexOfOnboardingStep,
  onboardingStepsFor,
  SYNC_STEPS,
} from './steps.ts'

const answers: OnboardingAnswers = { name: ' Ann ', mostlyCopies: ['code'], frequency: 'hundreds' }

it('has a step for the permission on macOS, and none that needs a cloud while there is none', () => {
  const first = (isMac: boolean, hasAccounts: boolean) => onboardingStepsFor('first', { isMac, hasAccounts })
  expect(first(true, true).slice(-4)).toEqual(['setup_prefs', 'permissions', 'everywhere', 'done'])
  expect(first(false, true)).toHaveLength(9)
  expect(first(false, false)).toEqual(['welcome', 'climax', 'q_pain', 'capture_mode', 'setup_prefs', 'done'])
  expect(indexOfOnboardingStep(first(false, true), 'profile')).toBe(0)
})

it.each([
  ['passes over answered questions', 0, 1, {}, 3],
  ['goes back to them one by one', 3, -1, {}, 2],
  ['goes on step by step in a preview', 0, 1, { skipAnswered: false }, 1],
  ['stays on the first step', 0, -1, {}, 0],
  ['stays on the last step', 8, 1, {}, 8],
])('%s', (_name, from, delta, options, to) =>
  expect(advanceOnboardingIndex(SYNC_STEPS, from, delta, answers, options)).toBe(to),
)

it('never skips the last step, even an answered one', () =>
  expect(advanceOnboardingIndex(['profile', 'q_copies'], 0, 1, answers)).toBe(1))

it.each<[OnboardingAnswers, string[]]>([
  [{ name: '  ', mostlyCopies: [], deviceCount: 0 }, ['profile', 'q_copies', 'q_devices']],
  [{ name: 'Ann', mostlyCopies: ['text'], deviceCount: 3 }, []],
])(
  'lets %o on only with an answer',
  (given, held) =>
  expect((['profile', 'q_copies', 'q_devices', 'q_heard'] as const).filter((id) => !canContinueOnboardingStep(id, given))).toEqual(held), // prettier-ignore
)
