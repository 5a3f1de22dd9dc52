import type { EventSource } from './events.ts'

/** Whole points of the global screen space, whose origin is the primary display's top-left corner. */
export interface Point {
  x: number
  y: number
}

export interface Bounds extends Point {
  width: number
  height: number
}

export interface Display {
  id: number
  bounds: Bounds
  /** The bounds less menu bar, dock and task bar. */
  workArea: Bounds
}

export interface ScreenLook {
  pointer: Point
  displays: Display[]
  primary: Display
  /** The user has asked the system for no animations. */
  reducesMotion?: boolean
}

export type ThemeSource = 'dark' | 'light' | 'system'

export interface ScreenEvents {
  /** A display came, went or changed. */
  'displays-changed': []
  resume: []
  lock: []
  unlock: []
  /** `prefersDark` has changed. */
  'appearance-changed': [dark: boolean]
}

/** A window of any program. */
export interface ActiveWindow {
  pid: number | null
  /** As the program calls itself. */
  program: string
  title: string
}

export interface Screen extends EventSource<ScreenEvents> {
  /** Reads pointer and displays afresh: not every change of a work area is told by an event. */
  look(): Promise<ScreenLook>
  /** The last answer of `look()`, for synchronous geometry; a pressed shortcut brings a fresh one along. */
  readonly lastLook: ScreenLook
  /** The window in front, where only the desktop itself knows it; null where tools can tell, or nobody. */
  activeWindow(): Promise<ActiveWindow | null>
  /** Whether the program's windows are dark now: by the theme source, for "system" by the system. */
  readonly prefersDark: boolean
  readonly themeSource: ThemeSource
  /** Open pages see their colour-scheme media query change at once. */
  setThemeSource(source: ThemeSource): Promise<void>
}

function squaredDistance({ x, y }: Point, { x: left, y: top, width, height }: Bounds): number {
  const dx = Math.max(left - x, 0, x - (left + width - 1))
  const dy = Math.max(top - y, 0, y - (top + height - 1))
  return dx * dx + dy * dy
}

/** The display nearest to a place; the primary one when none can be told. */
export function nearestDisplay({ displays, primary }: ScreenLook, place: Point): Display {
  let nearest = primary
  let least = squaredDistance(place, primary.bounds)
  for (const display of displays) {
    const distance = squaredDistance(place, display.bounds)
    if (distance < least) {
      nearest = display
      least = distance
    }
  }
  return nearest
}

/** The display that the user works on: the pointer's. */
export const activeDisplay = (look: ScreenLook): Display => nearestDisplay(look, look.pointer)
