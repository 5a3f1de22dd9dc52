const strip = new EventTarget()

/** Scrolls to the selected card, after a key: what the pointer chooses is in sight, and must not move away from it. */
export const showSelected = () => strip.dispatchEvent(new Event('show'))

export function onShowSelected(show: () => void): () => void {
  strip.addEventListener('show', show)
  return () => strip.removeEventListener('show', show)
}
