import type { OnboardingTrack } from '../store/app-store.ts'
import { Button } from '../ui/button.tsx'
import { RefreshIcon } from '../ui/icons.tsx'
import { stepsHere } from './previews.ts'
import { ONBOARDING_STEP_LABELS, type OnboardingStepId } from './steps.ts'
import './admin-preview.css'

export const TRACKS: readonly { track: OnboardingTrack; title: string; hint: string }[] = [
  { track: 'first', title: 'Before account', hint: 'Aha, setup, then optional sign-in' },
  { track: 'sync', title: 'After account', hint: 'Name, then how and where you copy' },
]

/** Every step of the first steps, each a press away. */
export function OnboardingPreviewPicker({
  onPreview,
}: {
  onPreview: (track: OnboardingTrack, stepId?: OnboardingStepId) => void
}) {
  return (
    <div className="preview-picker">
      {TRACKS.map(({ track, title, hint }) => (
        <section key={track} aria-label={title}>
          <div>
            <strong>{title}</strong>
            <span>{hint}</span>
          </div>
          <Button size="sm" variant="secondary" icon={RefreshIcon} onClick={() => onPreview(track)}>
            Start
          </Button>
          <ul>
            {stepsHere(track).map((id) => (
              <li key={id}>
                <button type="button" onClick={() => onPreview(track, id)}>
                  {ONBOARDING_STEP_LABELS[id]}
                </button>
              </li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  )
}
