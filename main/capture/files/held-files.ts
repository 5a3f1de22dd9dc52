import { constants } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import { ifQuick } from '../../core/time-limit.ts'

/** A program may not have any number of files open. */
const MOST_HELD = 256
/** A link is not followed, and a pipe not waited for. */
const HOLD = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK
const FOLDER = '/proc/self/fd/'

export interface HeldFiles {
  /** Under which a file can be read wherever it is now, also when it was deleted. */
  pathOf(path: string): string | undefined
  release(): void
}

export const isHeldPath = (path: string | Buffer): boolean => path.toString().startsWith(FOLDER)

/** Keeps copied files at hand until their turn comes: cut and pasted, they are soon elsewhere. Only Linux can. */
export async function holdFiles(paths: readonly string[]): Promise<HeldFiles> {
  const held = new Map<string, FileHandle>()
  let isReleased = false
  const hold = async (path: string) => {
    const file = await open(path, HOLD)
    if (isReleased) await file.close()
    else held.set(path, file)
  }
  const holdable = process.platform === 'linux' ? paths.slice(0, MOST_HELD) : []
  // Those on a drive that does not answer are waited for later, one by one.
  await ifQuick(Promise.allSettled(holdable.map(hold)))
  return {
    pathOf(path) {
      const file = held.get(path)
      return file && FOLDER + file.fd
    },
    release() {
      isReleased = true
      for (const file of held.values()) file.close().catch(() => {}) // Nothing was written to it.
    },
  }
}
