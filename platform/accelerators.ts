/** A key combination taken apart. */
export interface Accelerator {
  control: boolean
  alt: boolean
  shift: boolean
  /** Command, or the Windows key. */
  meta: boolean
  /** One upper-case character or a name, such as "F5", "Space", "num1". */
  key: string
}

const MODIFIERS: Record<string, 'control' | 'alt' | 'shift' | 'meta' | 'primary'> = {
  command: 'meta',
  cmd: 'meta',
  super: 'meta',
  meta: 'meta',
  control: 'control',
  ctrl: 'control',
  commandorcontrol: 'primary',
  cmdorctrl: 'primary',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
}

const NAMED_KEYS = [
  ...'Space Return Enter Tab Backspace Escape Up Down Left Right Home End PageUp PageDown Insert Delete'.split(' '),
  ...Array.from({ length: 24 }, (_, index) => `F${index + 1}`),
  ...Array.from({ length: 10 }, (_, digit) => `num${digit}`),
]
const KEYS_BY_NAME = new Map(NAMED_KEYS.map((name) => [name.toLowerCase(), name]))

/** Undefined when the text names no key or an unknown modifier. */
export function parseAccelerator(text: string, isMac: boolean): Accelerator | undefined {
  const plusKey = text === '+' || text.endsWith('++')
  const parts = (plusKey ? text.slice(0, -2) : text).split('+').filter((part, index) => part || index > 0)
  const keyText = plusKey ? '+' : parts.pop()
  if (!keyText) return undefined
  const key = [...keyText].length === 1 ? keyText.toUpperCase() : KEYS_BY_NAME.get(keyText.toLowerCase())
  if (!key) return undefined

  const accelerator: Accelerator = { control: false, alt: false, shift: false, meta: false, key }
  for (const part of parts) {
    const modifier = MODIFIERS[part.toLowerCase()]
    if (!modifier) return undefined
    accelerator[modifier === 'primary' ? (isMac ? 'meta' : 'control') : modifier] = true
  }
  return accelerator
}
