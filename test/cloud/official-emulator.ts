import { execFileSync, spawn } from 'node:child_process'
import { existsSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { freePort } from '../free-port.ts'

/** Comes with Google's command-line tools as a component of its own. */
function findLauncher(): string | null {
  try {
    const gcloud = realpathSync(execFileSync('which', ['gcloud'], { encoding: 'utf8' }).trim())
    const launcher = join(gcloud, '../../platform/cloud-firestore-emulator/cloud_firestore_emulator')
    return existsSync(launcher) ? launcher : null
  } catch {
    return null
  }
}
export const officialEmulator = findLauncher()

export async function startOfficialEmulator(): Promise<{ port: number; stop: () => void }> {
  const port = await freePort()
  // A group of its own: the launcher is a script, and what it starts has to end with it.
  const process = spawn(officialEmulator!, ['start', '--host=127.0.0.1', `--port=${port}`], {
    stdio: 'ignore',
    detached: true,
  })
  const stop = () => globalThis.process.kill(-process.pid!, 'SIGKILL')
  globalThis.process.once('exit', stop)
  while (!(await fetch(`http://127.0.0.1:${port}`).catch(() => null))) {
    if (process.exitCode !== null) throw new Error(`The emulator ended with ${process.exitCode}.`)
    await wait(50)
  }
  return {
    port,
    stop() {
      globalThis.process.off('exit', stop)
      stop()
    },
  }
}
