const ESCAPES: Partial<Record<string, string>> = { n: '\n', r: '\r', t: '\t' }

/** The text between several pasted clips, from the way the setting writes it. */
export const interpretSeparator = (text?: string | null) =>
  (text ?? '').replace(/\\([nrt])/gi, (whole, letter: string) => ESCAPES[letter.toLowerCase()] ?? whole) || '\n'
