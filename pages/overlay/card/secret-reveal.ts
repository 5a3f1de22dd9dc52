import { useEffect, useState, type RefObject } from 'react'

/**
 * Whether the pointer lays a secret bare. One that comes up under a resting pointer, with the shelf or by itself,
 * stays hidden until the pointer has been elsewhere: nobody asked to see it. Only moves of the pointer count, since a
 * web view can believe it over a card long after a drag.
 */
export function useHoverReveal(card: RefObject<HTMLElement | null>, id: string, isSecret: boolean): boolean {
  const key = `${isSecret} ${id}`
  const [pointedAt, setPointedAt] = useState<string | null>(null)
  useEffect(() => {
    if (!isSecret) return
    let hasBeenElsewhere = false
    const onMove = ({ type, target }: Event) => {
      const isOver = type === 'pointermove' && target instanceof Node && card.current?.contains(target) === true
      hasBeenElsewhere ||= !isOver
      setPointedAt(isOver && hasBeenElsewhere ? key : null)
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
