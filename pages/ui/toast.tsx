import { useEffect } from 'react'
import { useAppStore } from '../store/app-store.ts'
import { classNames } from './class-names.ts'
import { CloseIcon } from './icons.tsx'
import { IconButton } from './button.tsx'
import { useLingering } from './presence.ts'
import './toast.css'

const DEFAULT_MS = 4000

/** The one short message on screen; a new one takes its place and its time starts afresh. */
export function Toast() {
  const toast = useAppStore((state) => state.toast)
  const setToast = useAppStore((state) => state.setToast)
  const { shown, leaving } = useLingering(toast)

  useEffect(() => {
    if (!toast) return
    const timer = setTimeout(() => setToast(null), toast.durationMs ?? DEFAULT_MS)
    return () => clearTimeout(timer)
  }, [toast, setToast])

  return (
    <div className="toast-place" role="status">
      {shown && (
        <div className={classNames('toast', leaving && 'toast-leaving')}>
          <span className="toast-message">{shown.message}</span>
          {shown.actionLabel && (
            <button type="button" className="toast-action" onClick={shown.onAction}>
              {shown.actionLabel}
            </button>
          )}
          <IconButton icon={CloseIcon} label="Dismiss" size="sm" onClick={() => setToast(null)} />
        </div>
      )}
    </div>
  )
}
