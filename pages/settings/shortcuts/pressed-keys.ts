import { pressedLetter } from '../../ui/pressed-letter.ts'
import { isMacPlatform, MOD_KEY } from '../../ui/shortcut-labels.ts'

const SUPER_KEYS = ['Super', 'OS', 'Meta']
const MODIFIER_KEYS = [...SUPER_KEYS, 'Control', 'Alt', 'Shift', 'AltGraph']

const NAMED_KEYS: Partial<Record<string, string>> = {
  Enter: 'Return',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
}
const KEYS_OF_THEIR_OWN_NAME = 'Space Tab Backspace Home End PageUp PageDown Insert Delete'.split(' ')

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

/** The Windows key, which browsers name differently; Command on a Mac. */
export const isSuperKey = ({ key }: Pick<KeyPress, 'key'>): boolean => SUPER_KEYS.includes(key)

/** Letters as printed, digits by their place, since Shift makes signs of them; other keys by name or by what they typed. */
function keyName(press: KeyPress): string {
  const { key, code } = press
  if (/^F([1-9]|1\d|2[0-4])$/.test(code)) return code
  const letter = pressedLetter(press)
  if (letter) return letter.toUpperCase()
  const digit = /^Digit(\d)$/.exec(code)?.[1]
  if (digit) return digit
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
    (press.ctrlKey || (press.metaKey && isMacPlatform)) && 'CommandOrControl',
    press.metaKey && !isMacPlatform && 'Super',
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
  Super: isMacPlatform ? 'Cmd' : 'Win',
  Alt: isMacPlatform ? 'Option' : 'Alt',
}

/** An accelerator as the words on the keys. */
export const pretty = (accelerator: string) => acceleratorParts(accelerator).map((part) => LABELS[part] ?? part)
