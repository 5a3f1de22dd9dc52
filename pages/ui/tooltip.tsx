import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { PRESS } from './focus-origin.ts'
import { placeBeside } from './popover.tsx'
import './tooltip.css'

/** How long the pointer rests before a tooltip shows, in ms; the next ones follow at once while one was just shown. */
const DELAY_MS = 450
const WARM_MS = 400

/**
 * Draws the tooltips of a whole window: any element with `data-tooltip` has one, for the pointer and for the keyboard.
 * One host costs nothing per element, which matters on a shelf full of cards.
 */
export function TooltipHost() {
  const bubble = useRef<HTMLDivElement>(null)
  const [owner, setOwner] = useState<HTMLElement | null>(null)

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let hiddenAt = 0
    let current: HTMLElement | null = null
    const hide = () => {
      clearTimeout(timer)
      if (current) hiddenAt = Date.now()
      current = null
      setOwner(null)
    }
    const show = (element: HTMLElement, delay: number) => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        current = element
        setOwner(element)
      }, delay)
    }
    const ownerOf = (event: Event) =>
      event.target instanceof Element ? event.target.closest<HTMLElement>('[data-tooltip]') : null
    let lastPlace = ''
    const placeOf = ({ clientX, clientY }: PointerEvent) => `${clientX} ${clientY}`
    const onMove = (event: PointerEvent) => void (lastPlace = placeOf(event))
    const onOver = (event: PointerEvent) => {
      const element = ownerOf(event)
      if (element === current) return
      hide()
      // Something else came to lie where the pointer rests, or where the web view saw it last.
      if (placeOf(event) === lastPlace) return
      if (element && event.pointerType !== 'touch') show(element, Date.now() - hiddenAt < WARM_MS ? 0 : DELAY_MS)
    }
    const onFocus = (event: FocusEvent) => {
      const element = ownerOf(event)
      if (element?.matches(':focus-visible')) show(element, DELAY_MS)
    }
    const root = document.documentElement
    document.addEventListener('pointermove', onMove, { passive: true })
    document.addEventListener('pointerover', onOver)
    root.addEventListener('pointerleave', hide)
    document.addEventListener('focusin', onFocus)
    const leaving = [PRESS, 'keydown', 'wheel', 'focusout'] as const
    for (const name of leaving) document.addEventListener(name, hide, { capture: true, passive: true })
    return () => {
      clearTimeout(timer)
      document.removeEventListener('pointermove', onMove)
      document.removeEventListener('pointerover', onOver)
      root.removeEventListener('pointerleave', hide)
      document.removeEventListener('focusin', onFocus)
      for (const name of leaving) document.removeEventListener(name, hide, { capture: true })
    }
  }, [])

  useLayoutEffect(() => {
    const box = bubble.current
    if (!owner || !box) return
    const anchor = owner.getBoundingClientRect()
    const size = { width: box.offsetWidth, height: box.offsetHeight }
    const room = { width: window.innerWidth, height: window.innerHeight }
    const middle = anchor.left + anchor.width / 2 - size.width / 2
    const { left, top } = placeBeside({ ...anchor.toJSON(), left: middle }, size, room)
    box.style.transform = `translate(${Math.round(left)}px, ${Math.round(top)}px)`
  }, [owner])

  const text = owner?.isConnected ? owner.dataset.tooltip : undefined
  if (!text) return null
  // Controls have their accessible names already: the bubble is for the eyes.
  return (
    <div ref={bubble} className="tooltip" aria-hidden="true">
      {text}
    </div>
  )
}
