/** Longer ones are no names but codes, whose parts mean nothing. */
const LONGEST_NAME = 60

const NAMES = /[\p{L}\p{N}]+/gu
const NEXT_WORD = /(?<=[\p{Ll}\p{N}])(?=\p{Lu})|(?<=\p{Lu})(?=\p{Lu}\p{Ll})/u

/** The words inside of names such as "createWorkspaceFolder" that don't begin them. */
const laterWords = (text: string): string[] =>
  (text.match(NAMES) ?? []).flatMap((name) => (name.length > LONGEST_NAME ? [] : name.split(NEXT_WORD).slice(1)))

const MARKED_NAMES = /(?<![\p{L}\p{N}])[\p{L}\p{N}]+(?:\+{1,2}|#)(?![\p{L}\p{N}])/gu

/** Names that end in a mark, in letters: "C++" is "Cplusplus", "C#" is "Csharp". To the full-text engine both are a "c". */
export const spelledNames = (text: string): string[] =>
  (text.match(MARKED_NAMES) ?? []).map((name) => name.replaceAll('+', 'plus').replace('#', 'sharp'))

const JOINTS = /[-‐‑'’]/gu
const JOINED_NAMES = /(?<![\p{L}\p{N}])[\p{L}\p{N}]+(?:[-‐‑'’][\p{L}\p{N}]+)+/gu

/** Names of several parts, written as one: "Wi-Fi" is "WiFi", "O'Brien" "OBrien". To the full-text engine they are two. */
export const closedNames = (text: string): string[] =>
  (text.match(JOINED_NAMES) ?? []).map((name) => name.replace(JOINTS, ''))

/** All that a text's names are also looked for by. */
export const otherNames = (text: string): string[] => [...laterWords(text), ...spelledNames(text), ...closedNames(text)]
