import { useEffect, useState, type RefObject } from 'react'

/**
 * Whether the pointer may lay a secret bare. One that comes up under a resting pointer, with the shelf or by itself,
 * stays hidden until the pointer has been elsewhere: nobody asked to see it.
 */
export function useHoverReveal(card: RefObject<HTMLElement | null>, id: string, isSecret: boolean): boolean {
  const key = `${isSecret} ${id}`
  const [seenElsewhere, setSeenElsewhere] = useState<string | null>(null)
  useEffect(() => {
    if (!isSecret) return
    const onMove = ({ target }: Event) => {
      if (target instanceof Node && card.current?.contains(target)) return
      stop()
      setSeenElsewhere(key)
    }
    const stop = () => {
      document.removeEventListener('pointermove', onMove)
      document.documentElement.removeEventListener('pointerleave', onMove)
    }
    document.addEventListener('pointermove', onMove, { passive: true })
    document.documentElement.addEventListener('pointerleave', onMove)
    return stop
  }, [card, key, isSecret])
  return !isSecret || seenElsewhere === key
}
