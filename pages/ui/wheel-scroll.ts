const LINE_PX = 16
const PAGE_PX = 400

const unitPixels = ({ deltaMode }: WheelEvent) => [1, LINE_PX, PAGE_PX][deltaMode] ?? 1

export function wheelDeltaPixels(event: WheelEvent, horizontal: boolean): number {
  const { deltaX, deltaY } = event
  const sideways = horizontal && Math.abs(deltaX) > Math.abs(deltaY)
  return (sideways ? deltaX : deltaY) * unitPixels(event)
}

export const wheelUsesVerticalAxis = ({ deltaX, deltaY }: WheelEvent) => Math.abs(deltaY) >= Math.abs(deltaX)

/** Sideways swipes of a trackpad keep the horizontal list's own scrolling. */
export const shouldHandleShelfWheel = (event: WheelEvent, horizontal: boolean) =>
  !horizontal || wheelUsesVerticalAxis(event)

/** Scrolls at once and says whether anything moved. */
export function applyWheelScroll(element: HTMLElement, delta: number, horizontal: boolean): boolean {
  const side = horizontal ? 'scrollLeft' : 'scrollTop'
  const overflow = horizontal ? element.scrollWidth - element.clientWidth : element.scrollHeight - element.clientHeight
  if (delta === 0 || overflow <= 0) return false
  const before = element[side]
  element[side] = before + delta
  return element[side] !== before
}

/** Lets the mouse wheel scroll the shelf along its layout; at either end the wheel is left to the page. */
export function bindShelfWheelScroll(root: HTMLElement, horizontal: boolean): () => void {
  /** Web views scroll by whole pixels: what a slow swipe leaves over at each step counts with the next one. */
  let rest = 0
  const onWheel = (event: WheelEvent) => {
    if (!shouldHandleShelfWheel(event, horizontal)) return
    const scroller = root.querySelector<HTMLElement>('[data-scroller]') ?? root.firstElementChild
    if (!(scroller instanceof HTMLElement)) return
    const way = rest + wheelDeltaPixels(event, horizontal)
    const step = Math.trunc(way)
    rest = way - step
    if (step === 0 || applyWheelScroll(scroller, step, horizontal)) event.preventDefault()
  }
  root.addEventListener('wheel', onWheel, { passive: false })
  return () => root.removeEventListener('wheel', onWheel)
}
