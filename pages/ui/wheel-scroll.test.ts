// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { bindShelfWheelScroll } from './wheel-scroll.ts'

/** A strip in a web view that scrolls by whole pixels, as WebKit does. */
function strip(horizontal: boolean) {
  const root = document.createElement('div')
  const scroller = root.appendChild(document.createElement('div'))
  let place = 500
  const length = horizontal ? 'scrollWidth' : 'scrollHeight'
  Object.defineProperty(scroller, length, { value: 5000 })
  Object.defineProperty(scroller, horizontal ? 'scrollLeft' : 'scrollTop', {
    get: () => place,
    set(to: number) {
      place = Math.floor(to)
    },
  })
  bindShelfWheelScroll(root, horizontal)
  return (deltaY: number, times: number) => {
    const from = place
    for (let step = 0; step < times; step++) root.dispatchEvent(new WheelEvent('wheel', { deltaY, cancelable: true }))
    return place - from
  }
}

test.each([true, false])(
  'a slow swipe goes as far as a quick one, and back as far as forward (horizontal: %s)',
  (way) => {
    const swipe = strip(way)
    expect([swipe(0.75, 100), swipe(-0.75, 100), swipe(75, 1)]).toEqual([75, -75, 75])
  },
)
