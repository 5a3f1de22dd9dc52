import { useLayoutEffect, useRef, type HTMLAttributes, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { classNames } from './class-names.ts'
import { useLayer } from './layers.ts'
import './popover.css'

/** Free room between a floating element, its opener and the window's edges, in px. */
const GAP = 6

interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * Where a floating element of some size goes: below its opener when it fits, else on the roomier side, never past the
 * window's edges. The overlay is as low as 310 px, so what does not fit gets a height to scroll in.
 */
export function placeBeside(
  opener: Box,
  size: { width: number; height: number },
  room: { width: number; height: number },
  align: 'start' | 'end' = 'start',
) {
  const below = room.height - opener.bottom - 2 * GAP
  const above = opener.top - 2 * GAP
  const whole = room.height - 2 * GAP
  const x = align === 'start' ? opener.left : opener.right - size.width
  const left = Math.max(GAP, Math.min(x, room.width - size.width - GAP))
  if (size.height <= below) return { left, top: opener.bottom + GAP, maxHeight: below }
  if (size.height <= above) return { left, top: opener.top - GAP - size.height, maxHeight: above }
  // Neither side has room: lie over the opener rather than scroll in a slit.
  const height = Math.min(size.height, whole)
  return { left, top: Math.max(GAP, Math.min(opener.bottom + GAP, room.height - height - GAP)), maxHeight: whole }
}

interface PopoverProps extends HTMLAttributes<HTMLDivElement> {
  open: boolean
  onClose: () => void
  /** The element that it belongs to. */
  opener: RefObject<HTMLElement | null>
  align?: 'start' | 'end'
  children: ReactNode
}

/** A floating box beside the control that opened it. Takes the focus to its first control, or to what asks for it. */
export function Popover({ open, onClose, opener, align, className, children, ...rest }: PopoverProps) {
  const root = useRef<HTMLDivElement>(null)
  useLayer({ open, onClose, root, opener })

  useLayoutEffect(() => {
    const box = root.current
    const anchor = opener.current
    if (!open || !box || !anchor) return
    const place = () => {
      box.style.maxHeight = ''
      const room = { width: window.innerWidth, height: window.innerHeight }
      const size = { width: box.offsetWidth, height: box.scrollHeight + box.offsetHeight - box.clientHeight }
      const { left, top, maxHeight } = placeBeside(anchor.getBoundingClientRect(), size, room, align)
      box.style.left = `${left}px`
      box.style.top = `${top}px`
      box.style.maxHeight = `${maxHeight}px`
    }
    place()
    if (!box.contains(document.activeElement)) {
      const wanted = box.querySelector<HTMLElement>('[data-autofocus]')
      const first = box.querySelector<HTMLElement>('button, input, textarea, [tabindex="0"]')
      ;(wanted ?? first ?? box).focus({ preventScroll: true })
    }
    const observer = new ResizeObserver(place)
    observer.observe(box)
    window.addEventListener('resize', place)
    return () => {
      observer.disconnect()
      window.removeEventListener('resize', place)
    }
  }, [open, opener, align])

  if (!open) return null
  return createPortal(
    <div ref={root} tabIndex={-1} className={classNames('popover', className)} {...rest}>
      {children}
    </div>,
    document.body,
  )
}
