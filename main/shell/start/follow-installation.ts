import { statSync } from 'node:fs'
import { join } from 'node:path'
import type { App } from '../../../platform/app.ts'
import { programFolder } from '../../../platform/folders.ts'
import { overlayConsoleLog } from '../../core/overlay-log.ts'

const LOOK_MS = 60_000

/**
 * An upgrade puts other files in the place of those that this run still needs, and a removal takes them away. So the program
 * starts anew, or ends, as soon as nobody uses it; returns how to stop looking.
 */
export function followInstallation(
  app: Pick<App, 'relaunch' | 'quit'>,
  isInUse: () => boolean,
  file = join(programFolder(), 'package.json'),
): () => void {
  /** When the package was made; undefined without one. */
  const look = () => statSync(file, { throwIfNoEntry: false })?.mtimeMs
  const ours = look()
  let last = ours
  const timer = setInterval(() => {
    const found = look()
    const isSettled = found === last // Until then the other files may still be on their way.
    last = found
    if (found === ours || !isSettled || isInUse()) return
    overlayConsoleLog(found ? 'another version was installed: starting anew' : 'the program was removed: ending')
    if (found) app.relaunch()
    app.quit()
  }, LOOK_MS)
  return () => clearInterval(timer)
}
