import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { appFolders } from '../../../platform/folders.ts'
import type { DesktopWindow } from '../../../platform/windows.ts'
import type { PageEvents } from '../../services/page-events.ts'

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Renders the shelf into a picture: for documentation, and to look at a build without a person at the screen. */
export async function captureShelf(window: DesktopWindow, events: PageEvents): Promise<string> {
  const path = process.env.VELLUMATE_CAPTURE_PATH || join(appFolders().temp, 'vellumate-overlay.png')
  if (window.isLoading) await new Promise<void>((resolve) => void window.once('page-loaded', resolve))
  await wait(2000)
  events.toOverlay('overlay:visibility', true)
  await wait(800)
  events.toOverlay('overlay:visibility', true)
  await wait(1200)
  await window.showInactive()
  await wait(700)
  await writeFile(path, await window.capturePage())
  return path
}
