import { useAppStore, type AppStoreState } from '../store/app-store.ts'

const PROGRESS_KEY = 'vellumate.firstSteps'

const progressOf = ({ onboardingStep, onboardingAnswers }: AppStoreState) => ({ onboardingStep, onboardingAnswers })

/** Keeps the step and the answers on this computer: when the program ends in the middle, its next start goes on there. */
export function keepProgress(): () => void {
  const { setState, subscribe } = useAppStore
  try {
    setState(JSON.parse(localStorage.getItem(PROGRESS_KEY) ?? '{}') as Partial<AppStoreState>)
  } catch (error) {
    console.warn('[onboarding] the step could not be read', error)
  }
  return subscribe((state, before) => {
    const hasMoved =
      state.onboardingStep !== before.onboardingStep || state.onboardingAnswers !== before.onboardingAnswers
    if (!hasMoved || state.onboardingPreview) return
    try {
      localStorage.setItem(PROGRESS_KEY, JSON.stringify(progressOf(state)))
    } catch (error) {
      console.warn('[onboarding] the step could not be kept', error)
    }
  })
}
