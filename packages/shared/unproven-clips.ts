import type { ClipboardItem } from './clip.ts'
import { isRecoveryCodeClip } from './recovery-clip.ts'

/**
 * Clips that came readable to a device that holds the account's key: anybody in the account may have written them. Their
 * documents' hashes were chosen by the same writer, and under one of those a later copy of the user's own would join the
 * forgery: so they have a hash of their own here. By it they are also known, and never sent up as if they were genuine.
 */
export const UNPROVEN = 'unproven:'
export const unprovenHash = (id: string): string => UNPROVEN + id
export const isUnproven = (hash: string | null | undefined): boolean => !!hash?.startsWith(UNPROVEN)

/** Whether a key may paste the clip that nobody has looked at: a number key, or Enter in a shelf that has just opened. */
export const mayPasteUnseen = ({ hash, metadata }: Pick<ClipboardItem, 'hash' | 'metadata'>): boolean =>
  !isUnproven(hash) && !isRecoveryCodeClip(metadata)
