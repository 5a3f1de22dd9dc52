import { useEffect, useRef, useState } from 'react'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { isCaptureGhost } from '../../store/capture-placeholder.ts'

const SHIMMER_MS = 800
/** A clip is new for so long. */
const FRESH_MS = 1200

/** Whether to draw the eye to the card for a moment: its clip was just copied, or its picture has just come. */
export function useArrivalShimmer(item: ClipboardListItem, isPending: boolean): boolean {
  const { id, createdAt } = item
  const isGhost = isCaptureGhost(item)
  const [shimmers, setShimmers] = useState(false)
  const wasPending = useRef(isPending)

  useEffect(() => {
    const hasItsPicture = wasPending.current && !isPending
    wasPending.current = isPending
    const isNew = !isGhost && Date.now() - createdAt < FRESH_MS
    if (!hasItsPicture && !isNew) return
    setShimmers(true)
    const timer = setTimeout(() => setShimmers(false), SHIMMER_MS)
    return () => {
      clearTimeout(timer)
      setShimmers(false)
    }
  }, [id, createdAt, isGhost, isPending])
  return shimmers
}
