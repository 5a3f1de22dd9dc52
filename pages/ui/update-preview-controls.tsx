import { navigate } from './navigation.tsx'
import { useAppStore, type UpdatePreviewMode } from '../store/app-store.ts'
import { Button } from './button.tsx'
import { classNames } from './class-names.ts'
import { DownloadIcon, RefreshIcon, SparklesIcon, type Icon } from './icons.tsx'
import { startUpdatePreview } from './update-preview.ts'
import './update-preview-controls.css'

const CONTROLS: readonly { mode: UpdatePreviewMode; label: string; icon: Icon }[] = [
  { mode: 'popup', label: 'Preview update popup', icon: SparklesIcon },
  { mode: 'badge', label: 'Preview update badge (after Later)', icon: DownloadIcon },
  { mode: 'downloading', label: 'Preview downloading badge', icon: RefreshIcon },
]

interface UpdatePreviewControlsProps {
  compact?: boolean
  /** Given where the screens are shown in another window. */
  onPreview?: (mode: UpdatePreviewMode) => void
}

/** Lets administrators look at the update screens without an update. */
export function UpdatePreviewControls({ compact = false, onPreview }: UpdatePreviewControlsProps) {
  const isPreview = useAppStore((state) => state.updatePreview !== null)
  const exitUpdatePreview = useAppStore((state) => state.exitUpdatePreview)
  const look = { size: 'sm', variant: compact ? 'ghost' : 'secondary' } as const
  return (
    <div className={classNames('update-preview-controls', compact && 'update-preview-controls-compact')}>
      {isPreview && !onPreview ? (
        <Button {...look} onClick={exitUpdatePreview}>
          Exit update preview
        </Button>
      ) : (
        CONTROLS.map(({ mode, label, icon }) => (
          <Button
            key={mode}
            {...look}
            icon={icon}
            data-mode={mode}
            onClick={() => (onPreview ? onPreview(mode) : void startUpdatePreview(mode, navigate))}
          >
            {label}
          </Button>
        ))
      )}
    </div>
  )
}
