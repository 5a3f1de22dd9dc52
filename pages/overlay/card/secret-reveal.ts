import { useEffect, useState, type RefObject } from 'react'

/**
 * Whether the pointer lays a secret bare. It has to come from beside the card: one that comes up under a resting
 * pointer, with the shelf, by itself or from below a closing panel, stays hidden until the pointer has been elsewhere.
 * Only moves of the pointer count, since a web view can believe it over a card long after a drag.
 */
export function useHoverReveal(card: RefObject<HTMLElement | null>, id: string, isSecret: boolean): boolean {
  const key = `${isSecret} ${id}`
  const [pointedAt, setPointedAt] = useState<string | null>(null)
  useEffect(() => {
    if (!isSecret) return
    let hasBeenBeside = false
    let wasOver = false
    let last = ''
    const onMove = (event: PointerEvent) => {
      const { type, target, clientX: x, clientY: y, screenX, screenY } = event
      const place = card.current?.getBoundingClientRect()
      const isBeside =
        type === 'pointerleave' || !place || x < place.left || x > place.right || y < place.top || y > place.bottom
      const isOver = !isBeside && target instanceof Node && card.current?.contains(target) === true
      // Web views tell of a move that was none when something else, or the window itself, comes to lie under the pointer.
      const hasMoved = last !== `${screenX} ${screenY}`
      last = `${screenX} ${screenY}`
      hasBeenBeside = isBeside || (hasBeenBeside && isOver && (wasOver || hasMoved))
      wasOver = isOver
      setPointedAt(isOver && hasBeenBeside ? key : null)
    }
    const root = document.documentElement
    document.addEventListener('pointermove', onMove, { passive: true })
    root.addEventListener('pointerleave', onMove)
    return () => {
      document.removeEventListener('pointermove', onMove)
      root.removeEventListener('pointerleave', onMove)
    }
  }, [card, key, isSecret])
  return isSecret && pointedAt === key
}
