/** Stored metadata may hold anything under any key: what is no text reads as none. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** The text entries of a stored list, empty ones left out. */
export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string' && entry !== '') : []

/** A stored record's keys, none when it is no record. */
export const recordOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {}

export const joinTexts = (texts: readonly (string | null | undefined)[], between = ' '): string =>
  texts.filter(Boolean).join(between)
