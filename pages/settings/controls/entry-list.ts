/** The entries in a typed or pasted text: one between every two commas, semicolons or line ends. */
export const splitEntries = (text: string): string[] =>
  text
    .split(/[,;\n]/)
    .map((entry) => entry.trim())
    .filter(Boolean)

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

export const hasEntry = (entries: readonly string[], entry: string) => entries.some((one) => isSame(one, entry))

const withoutEntry = (entries: readonly string[], entry: string) => entries.filter((one) => !isSame(one, entry))

/** The list with new entries at its end, each once whatever its letter case. */
export function mergeEntries(
  current: readonly string[],
  added: readonly string[],
  normalize: (entry: string) => string = (entry) => entry,
): string[] {
  const merged = [...current]
  for (const entry of added.map(normalize)) if (entry && !hasEntry(merged, entry)) merged.push(entry)
  return merged
}

/** Takes an entry out when the list has it, else puts it at the end. */
export const toggleEntry = (entries: readonly string[], entry: string): string[] =>
  hasEntry(entries, entry) ? withoutEntry(entries, entry) : [...entries, entry]
