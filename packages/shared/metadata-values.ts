import type { ItemMetadata } from './clip.ts'

/** Stored metadata may hold anything under any key: what is no text reads as none. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** The last moment that dates know. Pages that show a later one fail. */
export const LAST_TIME = 8.64e15

export const isTime = (value: unknown): value is number => typeof value === 'number' && Math.abs(value) <= LAST_TIME

/** Metadata from outside, without a time of the last copy that is none. */
export function withoutWrongTimes(metadata: ItemMetadata): ItemMetadata {
  if (!('contentEventAt' in metadata) || isTime(metadata.contentEventAt)) return metadata
  const { contentEventAt: _impossible, ...others } = metadata
  return others
}

/** The text entries of a stored list, empty ones left out. */
export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string' && entry !== '') : []

/** A stored record's keys, none when it is no record. */
export const recordOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {}

export const joinTexts = (texts: readonly (string | null | undefined)[], between = ' '): string =>
  texts.filter(Boolean).join(between)
