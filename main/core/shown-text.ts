import { appFolders } from '../../platform/folders.ts'
import { isDiskFull, nameWhenWhole } from './whole-files.ts'

const NO_RIGHT = (place: string) => `Vellumate has no permission to use ${place}. Allow it, or choose another place.`

/** What the system's short words for a refusal mean. */
const REFUSALS: Partial<Record<string, (place: string) => string>> = {
  EDQUOT: () => 'Your share of this disk is used up. Free some space, then try again.',
  EACCES: NO_RIGHT,
  EPERM: NO_RIGHT,
  SQLITE_READONLY: NO_RIGHT,
  SQLITE_PERM: NO_RIGHT,
  EIO: () => 'The drive can’t be read. Is it still connected?',
  EROFS: (place) => `The disk with ${place} can only be read. Choose another place.`,
  WRONG_KEYRING: () =>
    `Your clips are still there, but this system’s keyring can’t open the key to them. The keyring may have been reset or replaced, or the file vellumate.key damaged: bring the old one back, then start Vellumate again. To begin with an empty library instead, rename the folder ${appFolders().data}.`,
  ENOENT: (place) => `Vellumate can’t find ${place}. It may have been moved or deleted.`,
}

function refusalOf(error: Error): string | undefined {
  const { code = '', path, dest } = error as NodeJS.ErrnoException & { dest?: string }
  const place = code === 'ENOENT' ? path : (dest ?? path)
  const refusal = REFUSALS[code]
  if (refusal) return refusal(place ? `“${nameWhenWhole(place)}”` : 'a file that it needs')
  return isDiskFull(error) ? 'There is not enough space on this disk. Free some, then try again.' : undefined
}

/** What a failure says to the user, who may not be told anything by it. */
export const shownText = (error: unknown, otherwise: string): string =>
  (error instanceof Error && (refusalOf(error) ?? error.message)) || otherwise
