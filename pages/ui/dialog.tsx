import { useEffect, useId, useRef, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { classNames } from './class-names.ts'
import { useLayer } from './layers.ts'
import './dialog.css'

interface DialogProps {
  open: boolean
  /** Escape and a press beside the dialog ask for this; a dialog that must be answered leaves it out. */
  onClose?: () => void
  title: ReactNode
  children: ReactNode
  /** The buttons, the one that does it last. */
  actions?: ReactNode
  className?: string
}

/** A question or a form that comes before everything else. It scrolls inside when the window is low. */
export function Dialog({ open, onClose, title, children, actions, className }: DialogProps) {
  const root = useRef<HTMLDivElement>(null)
  const titleId = useId()
  useLayer({ open, onClose: onClose ?? (() => {}), root, trapsFocus: true })

  useEffect(() => {
    if (!open || root.current?.contains(document.activeElement)) return
    const wanted = root.current?.querySelector<HTMLElement>('[data-autofocus]')
    ;(wanted ?? root.current)?.focus({ preventScroll: true })
  }, [open])

  if (!open) return null
  return createPortal(
    <div className="dialog-backdrop">
      <div
        ref={root}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        className={classNames('dialog', className)}
      >
        <h2 id={titleId}>{title}</h2>
        <div className="dialog-body">{children}</div>
        {actions && <div className="dialog-actions">{actions}</div>}
      </div>
    </div>,
    document.body,
  )
}
