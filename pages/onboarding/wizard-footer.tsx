import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import type { OnboardingTrack } from '../store/app-store.ts'
import { Button } from '../ui/button.tsx'
import {
  canContinueOnboardingStep,
  onboardingFooter,
  OPTIONAL_STEPS,
  QUESTION_STEPS,
  type OnboardingStepId,
} from './steps.ts'

interface FooterProps {
  track: OnboardingTrack
  step: OnboardingStepId
  answers: OnboardingAnswers
  isPreview: boolean
  onBack: () => void
  onSkipTour: () => void
  onSkip: () => void
  onPrimary: () => void
}

const FIRST_STEPS: readonly OnboardingStepId[] = ['welcome', 'profile']

/** Puts the focus where Enter leads on: for a step whose own button goes away once it was pressed. */
export const focusContinue = () => document.querySelector<HTMLElement>('[data-continue]')?.focus()

function hintFor(step: OnboardingStepId, canContinue: boolean): string | null {
  if (QUESTION_STEPS.includes(step)) {
    if (canContinue) return 'Continue when you’re ready'
    return step === 'profile' ? 'Type your name to continue' : 'Pick at least one to continue'
  }
  return OPTIONAL_STEPS.includes(step) ? 'Optional — skip if you like' : null
}

export function WizardFooter(props: FooterProps) {
  const { track, step, answers, isPreview, onBack, onSkipTour, onSkip, onPrimary } = props
  const { primary, skip } = onboardingFooter(step)
  const canContinue = canContinueOnboardingStep(step, answers)
  return (
    <footer className="wizard-footer">
      {!FIRST_STEPS.includes(step) && (
        <Button variant="ghost" onClick={onBack}>
          Back
        </Button>
      )}
      {track === 'first' && step !== 'done' && !isPreview && (
        <Button variant="ghost" data-tooltip="Skip the tour and start using Vellumate" onClick={onSkipTour}>
          Skip tour
        </Button>
      )}
      <div className="wizard-hint">{hintFor(step, canContinue)}</div>
      {skip && (
        <Button variant="secondary" data-continue={primary ? undefined : ''} onClick={onSkip}>
          {isPreview && step === 'everywhere' ? 'Skip login' : skip}
        </Button>
      )}
      {primary && (
        <Button
          data-continue
          disabled={!canContinue}
          // The second click of a double click, or a key held down, would pass over a step unseen.
          onClick={({ detail }) => detail !== 2 && onPrimary()}
          onKeyDown={(event) => event.repeat && event.preventDefault()}
        >
          {primary}
        </Button>
      )}
    </footer>
  )
}
