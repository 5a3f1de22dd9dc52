import type { OnboardingTrack } from '../store/app-store.ts'
import { IconButton } from '../ui/button.tsx'
import { Chip } from '../ui/chip.tsx'
import { CloseIcon, ShieldIcon } from '../ui/icons.tsx'
import { Select } from '../ui/menu.tsx'
import { TRACKS } from './preview-picker.tsx'
import { ONBOARDING_STEP_LABELS, type OnboardingStepId } from './steps.ts'
import './admin-preview.css'

interface AdminPreviewBarProps {
  track: OnboardingTrack
  stepId: OnboardingStepId
  steps: readonly OnboardingStepId[]
  onTrack: (track: OnboardingTrack) => void
  onJump: (id: OnboardingStepId) => void
  onExit: () => void
}

/** Leads an administrator through a preview of the first steps. */
export function AdminPreviewBar({ track, stepId, steps, onTrack, onJump, onExit }: AdminPreviewBarProps) {
  return (
    <div className="admin-preview-bar">
      <Chip icon={ShieldIcon} tone="accent">
        Admin
      </Chip>
      <Select
        label="Onboarding track"
        value={track}
        options={TRACKS.map(({ track: value, title: label }) => ({ value, label }))}
        onChange={onTrack}
      />
      <Select
        label="Onboarding step"
        value={stepId}
        options={steps.map((value) => ({ value, label: ONBOARDING_STEP_LABELS[value] }))}
        onChange={onJump}
      />
      <IconButton icon={CloseIcon} label="Exit preview" size="sm" onClick={onExit} />
    </div>
  )
}
