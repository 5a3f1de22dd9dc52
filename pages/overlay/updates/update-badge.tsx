import { classNames } from '../../ui/class-names.ts'
import { RefreshIcon } from '../../ui/icons.tsx'
import { Logo } from '../../ui/logo.tsx'
import {
  formatDownloadingLabel,
  formatDownloadProgress,
  getUpdateApplyLabel,
  isDownloadedUpdate,
  isPendingUpdate,
  useUpdateUI,
} from '../../ui/update-notice.ts'
import './update-badge.css'

/** What a press on the logo or the badge does now, or what is under way. */
function useUpdateLabel() {
  const { updateState, updateReady, openPrompt } = useUpdateUI()
  const isReady = updateReady && isDownloadedUpdate(updateState)
  const isPending = !isReady && isPendingUpdate(updateState)
  const label = isReady
    ? `${getUpdateApplyLabel(updateState)} — Vellumate ${updateState?.latestVersion || 'update'}`
    : isPending
      ? formatDownloadingLabel(updateState)
      : undefined
  return { updateState, isReady, isPending, label, openPrompt }
}

/** The product's logo; a ring round it says that an update is known. */
export function MascotLogo({ size = 28 }: { size?: number }) {
  const { isReady, isPending, label, openPrompt } = useUpdateLabel()
  const hasUpdate = isReady || isPending
  return (
    <button
      type="button"
      className={classNames('mascot-logo', hasUpdate && 'mascot-logo-ringed')}
      aria-label={label ?? 'Vellumate'}
      data-tooltip={label}
      style={{ width: size, height: size }}
      onClick={isReady ? openPrompt : undefined}
    >
      <Logo size={hasUpdate ? size - 6 : size} />
    </button>
  )
}

/** Says how far an update's download has come, and then offers the update. */
export function UpdateReadyBadge({ compact = false }: { compact?: boolean }) {
  const { updateState, isReady, isPending, label, openPrompt } = useUpdateLabel()
  if (!isReady && !isPending) return null
  return (
    <button
      type="button"
      className={classNames('update-badge', isReady && 'update-badge-ready', compact && 'update-badge-compact')}
      aria-label={label}
      data-tooltip={label}
      disabled={isPending}
      onClick={openPrompt}
    >
      <RefreshIcon size={compact ? 11 : 12} strokeWidth={2.2} />
      {isReady
        ? 'Update'
        : updateState?.downloadFailed
          ? 'Update failed'
          : (formatDownloadProgress(updateState) ?? 'Updating')}
    </button>
  )
}
