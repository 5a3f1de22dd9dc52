import { useEffect } from 'react'
import { core } from './bridge/vellumate.ts'
import { startDesktopOnboardingPreview } from './onboarding/previews.ts'
import { navigate } from './ui/navigation.tsx'
import { startUpdatePreview } from './ui/update-preview.ts'
import { UPDATE_PREVIEW_MODES } from './store/app-store.ts'

/** Shows administrators the screens that they asked to see from the settings window. */
export function PreviewListener() {
  useEffect(
    () =>
      core().app.onRunPreview((request) => {
        if (request.kind === 'onboarding') return startDesktopOnboardingPreview(request.track, request.stepId, navigate)
        const mode = UPDATE_PREVIEW_MODES.find((one) => one === request.mode)
        if (mode) void startUpdatePreview(mode, navigate)
      }),
    [],
  )
  return null
}
