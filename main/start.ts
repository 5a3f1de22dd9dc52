/** Small, so that it is read at once: the desktop's helper and the program itself, a file of its own, start together. */
import { spawnHelperAhead } from '../platform/linux/spawn-helper.ts'

const helper = process.platform === 'linux' ? spawnHelperAhead() : undefined
const { run } = await import('./program.ts')
await run(helper)
