/** Moves the overlay's window: at once, or sliding in from the edge of the screen and out again. */
import type { Bounds } from '../../../platform/screen.ts'
import type { DesktopWindow } from '../../../platform/windows.ts'
import { between, wholeBounds } from './overlay-geometry.ts'

export const OVERLAY_MOTION_MS = 380
const FRAME_MS = 16

const easeOut = (time: number) => 1 - (1 - time) ** 3

const isSamePlace = (one: Bounds, other: Bounds) => one.x === other.x && one.y === other.y

function applyBounds(window: DesktopWindow, bounds: Bounds): boolean {
  const whole = wholeBounds(bounds)
  if (whole) void window.setBounds(whole)
  else console.warn('[overlay] ignoring invalid bounds', JSON.stringify(bounds))
  return whole !== null
}

/** Places the window where the user cannot resize it. */
export function lockBounds(window: DesktopWindow, bounds: Bounds): boolean {
  void window.setResizable(false)
  return applyBounds(window, bounds)
}

interface Slide {
  window: DesktopWindow
  from: Bounds
  to: Bounds
  startedAt: number
  isEntrance: boolean
  finish(): void
}

/** At most one slide at a time: each new one takes over from the last. */
export class OverlayMotion {
  #slide: Slide | undefined
  #nextFrame: NodeJS.Timeout | undefined

  /** `isStill`: whether windows shall be where they go at once. */
  constructor(readonly isStill: () => boolean = () => false) {}

  /** Stops where the window stands; what was to follow the slide does not happen. */
  cancel(): void {
    clearTimeout(this.#nextFrame)
    this.#slide = undefined
  }

  slideIn(window: DesktopWindow, from: Bounds, to: Bounds): void {
    this.#start({ window, from, to, isEntrance: true, finish: () => {} })
  }

  slideOut(window: DesktopWindow, to: Bounds, finish: () => void): void {
    this.#start({ window, from: window.bounds, to, isEntrance: false, finish })
  }

  /** Lets a slide-in that is under way end elsewhere; false when there is none. */
  redirect(from: Bounds, to: Bounds): boolean {
    if (!this.#slide?.isEntrance) return false
    Object.assign(this.#slide, { from, to })
    return true
  }

  #start(slide: Omit<Slide, 'startedAt'>): void {
    this.cancel()
    this.#slide = { ...slide, startedAt: performance.now() }
    this.#step(this.#slide)
  }

  #step(slide: Slide): void {
    const { window, from, to, startedAt, isEntrance, finish } = slide
    const time =
      this.isStill() || isSamePlace(from, to) ? 1 : Math.min(1, (performance.now() - startedAt) / OVERLAY_MOTION_MS)
    if (applyBounds(window, between(from, to, easeOut(time))) && time < 1) {
      this.#nextFrame = setTimeout(() => this.#step(slide), FRAME_MS)
      return
    }
    this.#slide = undefined
    if (isEntrance) lockBounds(window, to)
    finish()
  }
}
