import { useEffect, type RefObject } from 'react'
import { useAppStore } from '../../store/app-store.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { isFocusByPointer } from '../../ui/focus-origin.ts'
import { isLayerOpen } from '../../ui/layers.ts'

/** By this name the search field points at the card that the arrow keys have chosen. */
export const cardElementId = (clipId: string) => `clip-${clipId}`

/** A field keeps the focus while somebody types in it, and so does a control that was reached with Tab. */
function isFree(focused: Element | null): boolean {
  if (!focused || focused === document.body || focused.hasAttribute('data-clip-card')) return true
  return isFocusByPointer() && !focused.matches('input, textarea, [contenteditable]')
}

/** Gives the selected card the focus, so that a screen reader says what Enter would paste. */
export function useFocusWhenSelected(card: RefObject<HTMLElement | null>, isSelected: boolean) {
  const isShelfInUse = useAppStore((state) => state.isOverlayVisible && !state.previewOpen)
  useEffect(() => {
    const isStillSelected = card.current?.id === cardElementId(selectedIdOf(useAppStore.getState()) ?? '')
    if (isSelected && isStillSelected && isShelfInUse && !isLayerOpen() && isFree(document.activeElement))
      card.current?.focus({ preventScroll: true })
  }, [card, isSelected, isShelfInUse])
}
