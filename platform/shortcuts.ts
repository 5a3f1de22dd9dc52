import type { EventSource } from './events.ts'

/**
 * Global shortcuts. An accelerator is modifiers and one key joined by "+": "Command", "Control", "CommandOrControl"
 * (Command on macOS), "Alt", "Shift", also "Ctrl", "CmdOrCtrl", "Option", "Super", "Meta"; letters, digits, "num0" to
 * "num9", "F1" to "F24", "Space", "Return", "Enter", "Tab", "Backspace", "Up", "Down", "Left", "Right", "Home", "End",
 * "PageUp", "PageDown", "Insert", "Delete", and any other character itself, "+" too.
 */
export interface Shortcuts extends EventSource<{ pressed: [accelerator: string, time: number] }> {
  /**
   * False when another program holds it or the text names no key; never rejects. Some systems let the user agree first,
   * and then tell what the shortcut is for.
   */
  register(accelerator: string, purpose?: string): Promise<boolean>
  /**
   * To be called after a change, once all keys are taken and given back: some systems ask the user about new ones, in a
   * window of their own. Off, that question waits for the next call, and such keys with it.
   */
  settle(mayAsk: boolean): void
  /** False where the system lends no keys to programs, whichever they are. */
  areLent(): Promise<boolean>
  /** Resolves when the keys reach other programs, and our own pages, again. */
  unregister(accelerators: readonly string[]): Promise<void>
  /** For each, whether the system still holds it for us. */
  isRegistered(accelerators: readonly string[]): Promise<boolean[]>
}
