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
  /** Passes on what was typed meanwhile, once nobody else holds the keyboard. */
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
   * Holds the user's keys back, for a few seconds at most. Called while a shortcut is told of, it misses none behind that.
   * Null where keys cannot be held.
   */
  hold(): Promise<HeldKeyboard | null>
  /**
   * Resolves when `keydown` has told of all keys that programs saw before these were held: with the number of those told
   * of last that they did not see. Null where nobody knows.
   */
  countUnseen(): Promise<number | null>
  /** The names of the window that gets the keys, in quotation marks; undefined where the desktop tells nobody. */
  windowInFront(): Promise<string | undefined>
  /**
   * Pastes in the program in front, in the place of the last characters there, and waits until it has fetched what it was
   * told to paste. Some systems ask the user first, and this waits for the answer. False when refused.
   */
  pressPaste(keys: PasteKeys, erased?: number): Promise<PasteAnswer>
}
