import type { ChildProcess } from 'node:child_process'
import type { Desktop } from '../platform/desktop.ts'
import { createLinuxDesktop } from '../platform/linux/linux-desktop.ts'
import { launch } from './shell/start/start.ts'

function desktopOfThisSystem(helper?: ChildProcess): Desktop {
  if (process.platform === 'linux') return createLinuxDesktop({ updateKey: process.env.VELLUMATE_UPDATE_KEY, helper })
  console.error('Vellumate runs on Linux for now; macOS and Windows follow.')
  process.exit(1)
}

/** Runs the whole program, on a desktop helper that may have been started already. */
export const run = (helper?: ChildProcess): Promise<void> =>
  launch(desktopOfThisSystem(helper)).catch((error: Error) => {
    console.error(`Vellumate could not start: ${error.message}`)
    process.exit(1)
  })
