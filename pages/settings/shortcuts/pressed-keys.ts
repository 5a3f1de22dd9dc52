import { isMacPlatform, MOD_KEY } from '../../ui/shortcut-labels.ts'

const MODIFIER_KEYS = ['Meta', 'Control', 'Alt', 'Shift', 'AltGraph']

const NAMED_KEYS: Partial<Record<string, string>> = {
  Enter: 'Return',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
}
const KEYS_OF_THEIR_OWN_NAME = 'Space Tab Backspace Home End PageUp PageDown Insert Delete'.split(' ')

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

/** The key by its place on the keyboard, whatever the layout or a held Shift make of it; else the sign that it typed. */
function keyName({ key, code }: KeyPress): string {
  if (/^F([1-9]|1\d|2[0-4])$/.test(code)) return code
  const letterOrDigit = /^(?:Key([A-Z])|Digit(\d))$/.exec(code)
  if (letterOrDigit) return (letterOrDigit[1] ?? letterOrDigit[2])!
  const keypad = /^Numpad(.+)$/.exec(code)?.[1]
  if (keypad) return /^\d$/.test(keypad) ? `num${keypad}` : keypad
  return NAMED_KEYS[code] ?? (KEYS_OF_THEIR_OWN_NAME.includes(code) ? code : key.toUpperCase())
}

/**
 * What was pressed, as the system takes shortcuts; null while it is none yet. Shift alone makes a shortcut only of keys
 * that type nothing: nobody can do without their capital V.
 */
export function eventToAccelerator(press: KeyPress): string | null {
  if (MODIFIER_KEYS.includes(press.key)) return null
  const key = keyName(press)
  const held = [
    (press.metaKey || press.ctrlKey) && 'CommandOrControl',
    press.altKey && 'Alt',
    press.shiftKey && 'Shift',
  ].filter((name) => name !== false)
  const typesText = [...press.key].length === 1
  if (!key || held.length === 0 || (held.join() === 'Shift' && typesText)) return null
  return [...held, key].join('+')
}

/** The parts of an accelerator; its key may be "+" itself. */
export const acceleratorParts = (accelerator: string): string[] =>
  accelerator.endsWith('++') ? [...accelerator.slice(0, -2).split('+'), '+'] : accelerator.split('+')

const LABELS: Partial<Record<string, string>> = {
  CommandOrControl: MOD_KEY,
  Command: 'Cmd',
  Control: 'Ctrl',
  Meta: 'Cmd',
  Alt: isMacPlatform ? 'Option' : 'Alt',
}

/** An accelerator as the words on the keys. */
export const pretty = (accelerator: string) => acceleratorParts(accelerator).map((part) => LABELS[part] ?? part)
