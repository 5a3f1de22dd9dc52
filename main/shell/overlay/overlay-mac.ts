/** macOS never hides the overlay: hidden, it is a shown window that is see-through and lets clicks pass. */
import type { Bounds, ScreenLook } from '../../../platform/screen.ts'
import type { DesktopWindow } from '../../../platform/windows.ts'
import { overlayLog } from '../../core/overlay-log.ts'
import { lockBounds } from './overlay-motion.ts'
import { floatEverywhere } from './overlay-window.ts'

const setOpacity = (window: DesktopWindow, opacity: number) => void window.setOpacity(opacity).catch(() => {})

export function conceal(window: DesktopWindow, bounds?: Bounds): void {
  setOpacity(window, 0)
  void window.setClickThrough(true, true)
  if (bounds) lockBounds(window, bounds)
}

/** Shows a concealed panel once the system has moved it. */
export function reveal(window: DesktopWindow, bounds: Bounds, isStillWanted: () => boolean): void {
  setImmediate(() => {
    if (!isStillWanted()) return
    lockBounds(window, bounds)
    setOpacity(window, 1)
  })
}

function bringUp(window: DesktopWindow): void {
  void window.show()
  void window.focus()
  void window.moveToFront()
}

/** Brings the window up at the start of its slide. The system may ignore the first try, over a full-screen program. */
export async function summonOnMac(window: DesktopWindow, start: Bounds, target: Bounds, { displays }: ScreenLook) {
  floatEverywhere(window)
  conceal(window)
  lockBounds(window, start)
  void window.setClickThrough(false)
  const before = window.isVisible()
  bringUp(window)
  setOpacity(window, 1)
  const after = window.isVisible()
  const [beforeVisible, afterVisible] = await Promise.all([before, after])
  const places = displays.map(({ id, bounds: { x, y, width, height } }) => ({ id, x, y, w: width, h: height }))
  overlayLog(
    `summon: beforeVisible=${beforeVisible} afterVisible=${afterVisible} start=${JSON.stringify(start)} target=${JSON.stringify(target)} displays=${JSON.stringify(places)}`,
  )
  if (afterVisible) return

  overlayLog('first summon missed; retrying at screen-saver level')
  void window.setAlwaysOnTop(true, 'screen-saver')
  bringUp(window)
  lockBounds(window, start)
  overlayLog(`retry afterVisible=${await window.isVisible()}`)
}
