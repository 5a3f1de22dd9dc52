import { rmSync } from 'node:fs'

const MOST_TRIES = 10
const PAUSE_MS = 100

/** Removes a folder in which a thread or a program may still be writing. `rmSync` alone overlooks what comes meanwhile. */
export function removeFolder(path: string): void {
  for (let tries = 1; ; tries++) {
    try {
      return rmSync(path, { recursive: true, force: true, maxRetries: 1, retryDelay: PAUSE_MS })
    } catch (error) {
      if (tries === MOST_TRIES) throw error
    }
  }
}
