import { useRef, useState } from 'react'
import { webSitePage } from '../../../packages/shared/app-constants.ts'
import { core } from '../../bridge/vellumate.ts'
import { OnboardingPreviewPicker } from '../../onboarding/preview-picker.tsx'
import { startDesktopOnboardingPreview } from '../../onboarding/previews.ts'
import { Button } from '../../ui/button.tsx'
import { GlobeIcon, ShieldIcon } from '../../ui/icons.tsx'
import { Popover } from '../../ui/popover.tsx'
import { useSyncState } from '../../ui/sync-state.ts'
import { UpdatePreviewControls } from '../../ui/update-preview-controls.tsx'
import './admin-preview-badge.css'

const WEB_ADMIN_URL = webSitePage('/admin')

/** Lets administrators look at what other users see at certain times only. */
export function AdminPreviewBadge() {
  const opener = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  const sync = useSyncState()
  if (!sync?.userId || !sync.isAdmin) return null
  return (
    <>
      <button
        ref={opener}
        type="button"
        className="admin-badge"
        aria-label="Admin preview menu"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <ShieldIcon size={12} />
        Admin
      </button>
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        opener={opener}
        align="end"
        role="dialog"
        aria-label="Admin preview"
        className="admin-menu"
      >
        <header>
          <strong>Admin preview</strong>
          <p>Jump any onboarding step without changing your account. Nothing is saved.</p>
        </header>
        <OnboardingPreviewPicker
          onPreview={(track, stepId) => {
            setOpen(false)
            startDesktopOnboardingPreview(track, stepId)
          }}
        />
        <section>
          <strong>Update UI</strong>
          <UpdatePreviewControls compact />
        </section>
        {WEB_ADMIN_URL && (
          <Button
            size="sm"
            variant="secondary"
            icon={GlobeIcon}
            onClick={() => {
              setOpen(false)
              void core().shell.openExternal(WEB_ADMIN_URL)
            }}
          >
            Open web admin
          </Button>
        )}
      </Popover>
    </>
  )
}
