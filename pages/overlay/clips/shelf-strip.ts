import { useAppStore } from '../../store/app-store.ts'
import { selectedIdOf } from '../../store/selection.ts'
import type { VirtualStripHandle } from '../shelf/virtual-strip.tsx'

/** The strip of cards, while there is one. */
export const shelfStrip: { current: VirtualStripHandle | null } = { current: null }

/** Scrolls to the selected card, after a key: what the pointer chooses is in sight, and must not move away from it. */
export function showSelected() {
  if (!shelfStrip.current) return
  // By then the strip has taken in the clips that came or went.
  requestAnimationFrame(() => {
    const selectedId = selectedIdOf(useAppStore.getState())
    const place = useAppStore.getState().items.findIndex(({ id }) => id === selectedId)
    if (place >= 0) shelfStrip.current?.scrollToCell(place)
  })
}
