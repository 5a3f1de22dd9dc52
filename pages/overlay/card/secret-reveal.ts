import { useEffect, useState, type RefObject } from 'react'

/** Where the pointer was seen last; null once it has left the window. */
let pointer: { x: number; y: number } | null = null

if (typeof document !== 'undefined') {
  const follow = ({ clientX, clientY }: PointerEvent) => {
    pointer = { x: clientX, y: clientY }
  }
  document.addEventListener('pointermove', follow, { capture: true, passive: true })
  document.documentElement.addEventListener('pointerleave', () => {
    pointer = null
  })
}

function isUnderPointer(element: Element): boolean {
  if (!pointer) return false
  const { left, right, top, bottom } = element.getBoundingClientRect()
  return pointer.x >= left && pointer.x < right && pointer.y >= top && pointer.y < bottom
}

/**
 * Whether the pointer may lay a secret bare. One that comes up under a resting pointer stays hidden until the pointer
 * has left and returned: nobody asked to see it.
 */
export function useHoverReveal(card: RefObject<HTMLElement | null>, id: string, isSecret: boolean) {
  const [mayReveal, setMayReveal] = useState(!isSecret)
  useEffect(() => {
    if (!isSecret) return
    // Once the shelf has put the card in its place.
    const frame = requestAnimationFrame(() => setMayReveal(card.current !== null && !isUnderPointer(card.current)))
    return () => cancelAnimationFrame(frame)
  }, [card, id, isSecret])
  return { mayReveal, onPointerLeave: () => setMayReveal(true) }
}
