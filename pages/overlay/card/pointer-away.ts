/**
 * A drag takes the pointer away from the web view, which goes on believing it over the card that the drag began on.
 * This lets no card look pointed at until the pointer has really moved over the page again.
 */
export function forgetPointer() {
  const { dataset } = document.documentElement
  dataset.pointerAway = ''
  const onMove = ({ movementX, movementY }: PointerEvent) => {
    // Web views repeat the last move when something else comes to lie there.
    if (movementX === 0 && movementY === 0) return
    delete dataset.pointerAway
    window.removeEventListener('pointermove', onMove)
  }
  window.addEventListener('pointermove', onMove, { passive: true })
}
