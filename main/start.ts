/** Small, so that it is read at once: the desktop's helper and the program itself, a file of its own, start together. */
import { spawnHelperAhead } from '../platform/linux/spawn-helper.ts'

// Meant for this process: the user's programs, which are opened from here, are to keep theirs.
delete process.env.MALLOC_ARENA_MAX
delete process.env.MALLOC_MMAP_THRESHOLD_

const helper = process.platform === 'linux' ? spawnHelperAhead() : undefined
const { run } = await import('./program.ts')
await run(helper)
