import { useEffect, useId, useRef, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from './button.tsx'
import { classNames } from './class-names.ts'
import { CloseIcon } from './icons.tsx'
import { useLayer } from './layers.ts'
import './dialog.css'

interface DialogProps {
  open: boolean
  /** Escape and a press beside the dialog ask for this; a dialog that must be answered leaves it out. */
  onClose?: () => void
  title: ReactNode
  /** What it is about, in a sentence under the title. */
  description?: ReactNode
  children?: ReactNode
  /** The buttons, the one that does it last. */
  actions?: ReactNode
  /** Shows a cross beside the title, called "Close" or what is given. */
  closeButton?: boolean | string
  /** A picture or code, beside the words where there is room and above them where there is not. */
  visual?: ReactNode
  role?: 'dialog' | 'alertdialog'
  /** Closed already, but still to be seen while it fades. */
  leaving?: boolean
  className?: string
}

/** A question or a form that comes before everything else. It scrolls inside when the window is low. */
export function Dialog(props: DialogProps) {
  const {
    open,
    onClose,
    title,
    description,
    children,
    actions,
    closeButton,
    visual,
    leaving = false,
    className,
  } = props
  const root = useRef<HTMLDivElement>(null)
  const titleId = useId()
  useLayer({ open, onClose: onClose ?? (() => {}), root, trapsFocus: true })

  useEffect(() => {
    if (!open || root.current?.contains(document.activeElement)) return
    const wanted = root.current?.querySelector<HTMLElement>('[data-autofocus]')
    ;(wanted ?? root.current)?.focus({ preventScroll: true })
  }, [open])

  if (!open && !leaving) return null
  return createPortal(
    <div className={classNames('dialog-backdrop', !open && 'dialog-leaving')} inert={!open}>
      <div
        ref={root}
        role={props.role ?? 'dialog'}
        aria-modal="true"
        aria-labelledby={titleId}
        aria-describedby={description ? `${titleId}-description` : undefined}
        tabIndex={-1}
        className={classNames('dialog', Boolean(visual) && 'dialog-with-visual', className)}
      >
        {visual && <div className="dialog-visual">{visual}</div>}
        <header className="dialog-head">
          <h2 id={titleId}>{title}</h2>
          {closeButton && (
            <IconButton
              icon={CloseIcon}
              label={closeButton === true ? 'Close' : closeButton}
              size="sm"
              onClick={onClose}
            />
          )}
        </header>
        {description && (
          <p id={`${titleId}-description`} className="dialog-description">
            {description}
          </p>
        )}
        {children && <div className="dialog-body">{children}</div>}
        {actions && <div className="dialog-actions">{actions}</div>}
      </div>
    </div>,
    document.body,
  )
}
