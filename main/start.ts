import type { Desktop } from '../platform/desktop.ts'
import { createLinuxDesktop } from '../platform/linux/linux-desktop.ts'
import { launch } from './shell/start/start.ts'

function desktopOfThisSystem(): Desktop {
  if (process.platform === 'linux') return createLinuxDesktop({ updateKey: process.env.VELLUMATE_UPDATE_KEY })
  console.error('Vellumate runs on Linux for now; macOS and Windows follow.')
  process.exit(1)
}

await launch(desktopOfThisSystem()).catch((error: Error) => {
  console.error(`Vellumate could not start: ${error.message}`)
  process.exit(1)
})
