import { freeBytes } from './whole-files.ts'

/** Of what is free, a copy takes so much at the most: on a disk that is filled to the last byte nothing works any more. */
const MOST_TAKEN = 0.9

/** What each running copy has yet to write. */
const running = new Set<{ bytes: number }>()

/**
 * Makes a copy of so many bytes if the disk has room for it beside those that are being made. `work` tells how much it has
 * written. Rejects as a full disk does.
 */
export async function withRoom<Result>(
  folder: string,
  bytes: number,
  work: (written: (bytes: number) => void) => Promise<Result>,
): Promise<Result> {
  const taken = [...running].reduce((sum, copy) => sum + copy.bytes, 0)
  if (bytes > Math.max(0, freeBytes(folder) - taken) * MOST_TAKEN)
    throw Object.assign(new Error('no room for the copy'), { code: 'ENOSPC' })
  const copy = { bytes }
  running.add(copy)
  try {
    return await work((written) => (copy.bytes = Math.max(0, bytes - written)))
  } finally {
    running.delete(copy)
  }
}
