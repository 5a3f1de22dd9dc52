/** Parts of a page that move its window carry this attribute. */
const REGION = '[data-window-drag]'
/** What does something of its own when pressed, inside such a part. */
const CONTROLS = 'a, button, input, select, textarea, label, [role="button"], [contenteditable], [draggable="true"]'

/** Whether a press on this element moves the window: the nearest of the two decides. */
export function movesWindow(target: EventTarget | null): boolean {
  return target instanceof Element && Boolean(target.closest(`${REGION}, ${CONTROLS}`)?.matches(REGION))
}

/** Web views without drag regions in their style sheets have them in this script. */
export function watchDragRegions(beginMove: () => void): void {
  document.addEventListener('mousedown', (event) => {
    if (event.button === 0 && movesWindow(event.target)) beginMove()
  })
}
