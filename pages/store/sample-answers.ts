import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'

/** What a preview of the onboarding answers in the user's place, so that its personal steps have something to show. */
export const PREVIEW_SAMPLE_ANSWERS: OnboardingAnswers = {
  name: 'Robin',
  mostlyCopies: ['code', 'links'],
  deviceCount: 3,
  biggestPain: ['lose_history', 'cant_search'],
  frequency: 'hundreds',
  team: 'solo',
  painDetail: 'I copied a meeting link, got distracted, copied something else, and lost it.',
}
