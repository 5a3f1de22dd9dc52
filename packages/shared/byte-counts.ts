/** Stored records may hold anything where a count of bytes belongs. Null for what is none. */
export function byteCount(value: unknown): number | null {
  return typeof value === 'number' && value >= 0 && value < Infinity ? value : null
}

/** The first of the values that is a size; one of 0 bytes counts as not known. */
export function firstSize(...values: unknown[]): number | null {
  return values.map(byteCount).find(Boolean) ?? null
}
