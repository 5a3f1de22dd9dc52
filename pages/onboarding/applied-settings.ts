import type { AppSettings } from '../../packages/shared/app-settings.ts'
import { core } from '../bridge/vellumate.ts'
import { useAppStore } from '../store/app-store.ts'

/** Changes take effect at once; a failed one leaves the control as it was. A preview changes nothing. */
export async function change(request: () => Promise<AppSettings>) {
  const { onboardingPreview, setSettings } = useAppStore.getState()
  if (onboardingPreview) return
  try {
    setSettings(await request())
  } catch (error) {
    console.warn('[onboarding] a setting could not be stored', error)
  }
}

export const apply = (patch: Partial<AppSettings>) => change(() => core().settings.update(patch))
