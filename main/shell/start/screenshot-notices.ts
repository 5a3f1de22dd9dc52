import { getSettings } from '../../core/settings-store.ts'
import { writeFilePaths } from '../../capture/clipboard/write-clipboard.ts'
import type { CoreServices } from '../../services/core-services.ts'

type Services = Pick<CoreServices, 'desktop' | 'clipboard' | 'monitor' | 'screenshotWatcher' | 'screenRecordingWatcher'>

/** Screenshots and recordings become clips as soon as they land, and the user may be told. */
export function wireScreenshots(services: Services): void {
  const { desktop, clipboard, monitor, screenshotWatcher, screenRecordingWatcher } = services
  const tell = (body: string) => {
    if (getSettings().notifyOnScreenshot && desktop.dialogs.noticesSupported)
      void desktop.dialogs.notify({ title: 'Vellumate', body })
  }

  screenshotWatcher.setOnScreenshot(async () => {
    await monitor.captureNow()
    tell('Screenshot copied to clipboard')
  })

  screenRecordingWatcher.setOnRecording(async (path: string) => {
    // A recording is worth more than its place on the clipboard: where no file list can be written, it is stored itself.
    const written = await writeFilePaths(clipboard, [path])
    if (written === 'files') await monitor.captureNow()
    else {
      console.warn('[screen-recording-watcher] clipboard write failed, importing from disk:', written)
      await monitor.captureFileFromDisk(path)
    }
    tell('Screen recording copied to clipboard')
  })
}
