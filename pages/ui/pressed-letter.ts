/**
 * The Latin letter of a key press, lower case: the one printed on the key, and where the layout has another script the
 * one at the same place of a Latin keyboard. Shortcuts go by it, on every keyboard alike. Empty for any other key.
 */
export function pressedLetter({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  if (/^[a-z]$/i.test(key)) return key.toLowerCase()
  return /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase() ?? ''
}
