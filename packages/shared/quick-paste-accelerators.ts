/** Shortcuts that paste one clip each: the digits 1 to 9, and 0 for the tenth. */
export const QUICK_PASTE_SLOT_COUNT = 10

const MODIFIERS = [
  'CommandOrControl',
  'Control',
  'Command',
  'CmdOrCtrl',
  'Alt',
  'Option',
  'Shift',
  'Super',
  'Meta',
] as const

export function defaultQuickPasteAcceleratorPrefix(platform: string): string {
  return platform === 'darwin' ? 'Command+Alt' : 'Control+Shift'
}

export function defaultPasteQueueAccelerator(platform: string): string {
  return platform === 'darwin' ? 'Alt+Shift+Enter' : 'Control+Shift+Enter'
}

export function quickPasteSlotKey(slot: number): string {
  if (!Number.isInteger(slot) || slot < 1 || slot > QUICK_PASTE_SLOT_COUNT)
    throw new Error(`quick-paste slot must be 1–${QUICK_PASTE_SLOT_COUNT}`)
  return String(slot % QUICK_PASTE_SLOT_COUNT)
}

/** The slot's digit above the letters and on the keypad. */
export function quickPasteSlotAcceleratorKeys(slot: number): [digit: string, keypad: string] {
  const digit = quickPasteSlotKey(slot)
  return [digit, `num${digit}`]
}

function withPrefix(prefix: string, key: string): string {
  if (!prefix) throw new Error('quick-paste prefix is required')
  return `${prefix}+${key}`
}

export function quickPasteAcceleratorForSlot(prefix: string, slot: number): string {
  return withPrefix(prefix, quickPasteSlotKey(slot))
}

export function quickPasteAcceleratorsForSlot(prefix: string, slot: number): string[] {
  return quickPasteSlotAcceleratorKeys(slot).map((key) => withPrefix(prefix, key))
}

export function quickPasteAccelerators(prefix: string): string[] {
  return Array.from({ length: QUICK_PASTE_SLOT_COUNT }, (_, index) => quickPasteAcceleratorForSlot(prefix, index + 1))
}

export function quickPasteSlotFromKey(key: string): number | null {
  const digit = /^(?:num)?(\d)$/.exec(key)?.[1]
  return digit === undefined ? null : Number(digit) || QUICK_PASTE_SLOT_COUNT
}

/** The modifiers of a recorded shortcut that ends in a slot's key, else null. */
export function parseQuickPastePrefixFromAccelerator(accelerator: string): string | null {
  const keys = accelerator.trim().split('+').filter(Boolean)
  const slotKey = keys.pop()
  if (!slotKey || quickPasteSlotFromKey(slotKey) === null) return null
  return keys.some((key) => (MODIFIERS as readonly string[]).includes(key)) ? keys.join('+') : null
}
