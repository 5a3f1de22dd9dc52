import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { APP_VERSION } from '../../../packages/shared/app-constants.ts'
import type { UpdateState } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { Button } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { Dialog } from '../../ui/dialog.tsx'
import { DownloadIcon, RefreshIcon, SparklesIcon } from '../../ui/icons.tsx'
import { Logo } from '../../ui/logo.tsx'
import { useLingering } from '../../ui/presence.ts'
import {
  formatDownloadingLabel,
  getUpdateApplyLabel,
  isDownloadedUpdate,
  isUpdatePopupDismissed,
  shouldAutoShowUpdatePopup,
  shouldOpenAutoUpdatePopup,
  shouldShowDownloadingBanner,
  UpdateUIContext,
  useUpdateUI,
  writeDismissedUpdateVersion,
  type UpdateUI,
} from '../../ui/update-notice.ts'
import { buildPreviewUpdateState } from '../../ui/update-preview.ts'
import './update-prompts.css'

function howToFinish({ canBackgroundUpdate, platformLabel }: UpdateState): string {
  const device = platformLabel || 'device'
  if (canBackgroundUpdate) {
    return `Downloaded in the background for your ${device}. Restart Vellumate to finish installing — no browser or separate installer.`
  }
  if (device === 'Mac') {
    return 'Downloaded for your Mac. Vellumate closes and opens the installer: drag Vellumate into Applications, choose Replace, then open it again.'
  }
  return `Downloaded for your ${device}. Open the installer to finish updating, then relaunch Vellumate.`
}

interface UpdatePopupProps {
  /** The update to offer; null while the dialog is closed. */
  state: UpdateState | null
  preview: boolean
  onClose: () => void
}

export function UpdatePopup({ state, preview, onClose }: UpdatePopupProps) {
  const { shown, leaving } = useLingering(state?.latestVersion && state.downloaded ? state : null)
  if (!shown) return null
  const apply = getUpdateApplyLabel(shown)
  return (
    <Dialog
      open={!leaving}
      leaving={leaving}
      onClose={onClose}
      className="update-popup"
      title={
        <>
          <span className="update-popup-logo">
            <Logo size={46} />
          </span>
          <small>
            <SparklesIcon size={12} />
            Update ready
          </small>
          Vellumate {shown.latestVersion}
        </>
      }
      actions={
        <>
          <Button variant="ghost" onClick={onClose}>
            Later
          </Button>
          <Button
            icon={RefreshIcon}
            disabled={preview}
            onClick={() =>
              void core()
                .updates.download()
                .catch((error) => console.warn('[update] the update could not be applied', error))
            }
          >
            {apply}
          </Button>
        </>
      }
    >
      <p>{howToFinish(shown)}</p>
      {preview && <p className="update-popup-note">{`Admin preview — ${apply.toLowerCase()} is disabled`}</p>}
    </Dialog>
  )
}

/** Floats over the window while an update is fetched; clicks go through it. */
export function UpdateDownloadingBanner() {
  const { updateState, updatePreviewActive } = useUpdateUI()
  const { shown, leaving } = useLingering(shouldShowDownloadingBanner(updateState) ? updateState : null, 180)
  if (!shown) return null
  const percent = shown.downloadProgress
  return (
    <div
      role="status"
      className={classNames(
        'update-banner',
        leaving && 'update-banner-leaving',
        updatePreviewActive && 'update-banner-lower',
        percent === null && 'update-banner-unmeasured',
      )}
    >
      <DownloadIcon size={18} />
      <strong>{formatDownloadingLabel(shown)}</strong>
      <span>{`Keep using Vellumate — we'll prompt you to restart when ${shown.latestVersion || 'update'} is ready.`}</span>
      <i style={percent === null ? undefined : { width: `${percent}%` }} />
    </div>
  )
}

function PreviewPill({ version, onExit }: { version: string; onExit: () => void }) {
  return (
    <div className="update-preview-pill">
      {`Update preview · ${version}`}
      <button type="button" onClick={onExit}>
        Exit
      </button>
    </div>
  )
}

/** The core's update state, and a way to hear of it that a downloaded update has not been offered by itself yet. */
function useLiveUpdate(isPreview: boolean, offer: () => void): UpdateState | null {
  const [live, setLive] = useState<UpdateState | null>(null)
  const offeredVersion = useRef<string | null>(null)
  useEffect(() => {
    const { updates } = core()
    let isNews = false
    const follow = (state: UpdateState) => {
      isNews = true
      setLive(state)
      const { latestVersion } = state
      if (isPreview) return
      if (!shouldOpenAutoUpdatePopup(shouldAutoShowUpdatePopup(state), offeredVersion.current, latestVersion)) return
      offeredVersion.current = latestVersion
      offer()
    }
    const unsubscribe = updates.onState(follow)
    updates.state().then(
      (state) => isNews || follow(state),
      () => {},
    )
    return () => {
      // An answer that is still on its way belongs to nobody then.
      isNews = true
      unsubscribe()
    }
  }, [isPreview, offer])
  return live
}

/** Follows the core's update state for everything below it, and offers a downloaded update once a version. */
export function UpdateHost({ children }: { children: ReactNode }) {
  const preview = useAppStore((state) => state.updatePreview)
  const setPreviewMode = useAppStore((state) => state.setUpdatePreviewMode)
  const exitUpdatePreview = useAppStore((state) => state.exitUpdatePreview)
  const [isPromptOpen, setPromptOpen] = useState(false)
  const [openPrompt] = useState(() => () => setPromptOpen(true))
  const live = useLiveUpdate(preview !== null, openPrompt)

  // A preview starts with what its mode shows, and leaves nothing open behind.
  const [seenPreview, setSeenPreview] = useState(preview)
  if (preview !== seenPreview) {
    setSeenPreview(preview)
    setPromptOpen(preview?.mode === 'popup')
  }

  const ui = useMemo<UpdateUI>(() => {
    const updateState = preview
      ? buildPreviewUpdateState(
          preview.mode,
          live?.currentVersion ?? APP_VERSION,
          preview.previewVersion,
          live?.platformLabel,
        )
      : live
    return {
      updateState,
      updateReady: preview ? preview.mode !== 'downloading' : isDownloadedUpdate(live),
      updateDismissed: isUpdatePopupDismissed(updateState),
      updatePreviewActive: preview !== null,
      updatePreviewMode: preview?.mode ?? null,
      openPrompt,
      exitUpdatePreview,
    }
  }, [preview, live, openPrompt, exitUpdatePreview])
  const { updateState, updateReady } = ui

  function closePrompt() {
    setPromptOpen(false)
    if (preview) setPreviewMode('badge')
    else if (updateState?.latestVersion) writeDismissedUpdateVersion(updateState.latestVersion)
  }

  return (
    <UpdateUIContext value={ui}>
      {children}
      <UpdateDownloadingBanner />
      {preview && <PreviewPill version={preview.previewVersion} onExit={exitUpdatePreview} />}
      <UpdatePopup
        state={isPromptOpen && updateReady ? updateState : null}
        preview={preview !== null}
        onClose={closePrompt}
      />
    </UpdateUIContext>
  )
}
