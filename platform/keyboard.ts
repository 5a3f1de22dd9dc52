import type { EventSource } from './events.ts'

export interface HookedKey {
  /** PC set 1 scan code; extended keys have 3584 added. */
  code: number
  /** What the key types with the modifiers held; empty for keys that type nothing. */
  character: string
  shift: boolean
  control: boolean
  alt: boolean
  meta: boolean
  /** Pressed in one of our own windows. */
  isOurs: boolean
}

/** Keys and clicks in all programs, for text expansion. */
export interface Keyboard extends EventSource<{ keydown: [key: HookedKey]; mousedown: [] }> {
  /** Whether the system lets us listen. */
  hookAvailable(): Promise<boolean>
  /** False when it cannot start; the next call tries again. Once started it runs to the end. */
  startHook(): Promise<boolean>
  /** Whether Shift, Control, Alt or Meta is physically down. */
  modifiersHeld(): Promise<boolean>
  /** Whether a key pressed now would go to one of our own windows. */
  isOurs(): Promise<boolean>
  /**
   * Pastes in the program in front where the system presses keys for programs that its user allows it: the first time it
   * may ask, and this waits. False elsewhere and when refused.
   */
  pressPaste(): Promise<boolean>
}
