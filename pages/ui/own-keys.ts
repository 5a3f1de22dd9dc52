import { leaveTypedAhead } from './choosing.ts'
import { pressedLetter } from './pressed-letter.ts'

/** Keys that went down since this page got the focus, each with its first press. */
const pressed = new Map<string, KeyboardEvent>()

/**
 * Whether a press comes from a key held down. When the release of an earlier press went to another window, the web view
 * takes the next press for a repeat.
 */
export const isHeldDown = (event: KeyboardEvent) => event.repeat && pressed.get(event.code) !== event

/** Whether the user has marked text, which Ctrl+C then copies. */
export const hasMarkedText = () => {
  const field = document.activeElement
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)
    return field.selectionStart !== field.selectionEnd
  return !getSelection()?.isCollapsed
}

/** Without a selection, the web view would put nothing on the clipboard, in place of what the user has there. */
function keepClipboard(event: KeyboardEvent) {
  const isCopy = (event.ctrlKey || event.metaKey) && !event.altKey && /^[cx]$/.test(pressedLetter(event))
  if (isCopy && !hasMarkedText()) event.preventDefault()
}

/** Marked words are copied without the colours of this page, which would be light on dark in a letter. */
function copyOnlyWords(event: ClipboardEvent) {
  const isField = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement
  const words = isField ? '' : getSelection()?.toString()
  if (!words) return
  event.clipboardData?.setData('text/plain', words)
  event.preventDefault()
}

/** Follows the keys of this page. To be called once, before anything else listens to them. */
export function followKeys() {
  window.addEventListener('keydown', leaveTypedAhead, true)
  window.addEventListener('keydown', (event) => pressed.has(event.code) || pressed.set(event.code, event), true)
  window.addEventListener('keyup', ({ code }) => pressed.delete(code), true)
  window.addEventListener('blur', () => pressed.clear())
  window.addEventListener('copy', copyOnlyWords)
  // Comes last, whoever listens by then: a key map leaves presses alone that somebody has dealt with.
  const comeLast = () => {
    window.removeEventListener('keydown', keepClipboard)
    window.addEventListener('keydown', keepClipboard)
  }
  window.addEventListener('keydown', comeLast, true)
}
