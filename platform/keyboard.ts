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

/** The user's keys are held back: until it is released, no program sees any. */
export interface HeldKeyboard {
  /** How many of the keys told of before `atHand` no program has seen. */
  readonly unseen: number
  /** Erases the last characters in the program in front and pastes in their place, without a key between. */
  replaceTyped(count: number, isTerminal: boolean): Promise<void>
  /** Passes on what was typed meanwhile. */
  release(): Promise<void>
}

/** Terminals take Control+V for a character, and paste what is selected on Shift+Insert. */
export type PasteKeys = 'Control+V' | 'Shift+Insert'
/**
 * Whether the keys were pressed. Outdated: the clipboard had got another copy while the user was asked. Held: keys that the
 * user still holds made something else of them.
 */
export type PasteAnswer = boolean | 'outdated' | 'held'

/** Keys and clicks in all programs, for text expansion. */
export interface Keyboard extends EventSource<{ keydown: [key: HookedKey]; mousedown: [] }> {
  /** Whether the system lets us listen. */
  hookAvailable(): Promise<boolean>
  /** False when it cannot start; the next call tries again. Once started it runs to the end. */
  startHook(): Promise<boolean>
  /** Whether Shift, Control, Alt or Meta is physically down. */
  modifiersHeld(): Promise<boolean>
  /**
   * Whether keys go to the window again that had them before one of ours took them. Waits for that, and sees to it, for up
   * to a second.
   */
  hasReturned(): Promise<boolean>
  /**
   * Holds the user's keys back, for a moment. `atHand` is called when all keys up to then have been told of by `keydown`.
   * Null where that cannot be done.
   */
  hold(atHand: () => void): Promise<HeldKeyboard | null>
  /**
   * Pastes in the program in front where the system presses keys for programs that its user allows it: the first time it
   * may ask, and this waits. False elsewhere and when refused.
   */
  pressPaste(keys: PasteKeys): Promise<PasteAnswer>
}
