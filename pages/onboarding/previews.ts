import { core } from '../bridge/vellumate.ts'
import { useAppStore, type OnboardingTrack } from '../store/app-store.ts'
import type { Navigate } from '../ui/navigation.tsx'
import { forgetDemoCopies } from './demo-copy.ts'
import { indexOfOnboardingStep, onboardingStepsFor } from './steps.ts'

/** A track's steps on this system. */
export function stepsHere(track: OnboardingTrack) {
  const { platform, hasAccounts } = core().app
  return onboardingStepsFor(track, { isMac: platform === 'darwin', hasAccounts })
}

/** Shows administrators a step as users see it, with sample answers and without consequences. */
export function startDesktopOnboardingPreview(track: OnboardingTrack, stepId?: string, navigate?: Navigate) {
  forgetDemoCopies()
  useAppStore.getState().startOnboardingPreview(track, indexOfOnboardingStep(stepsHere(track), stepId))
  void core().overlay.showOnboarding()
  navigate?.('/')
}
