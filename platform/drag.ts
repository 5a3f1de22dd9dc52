import type { EventSource } from './events.ts'
import type { DesktopWindow } from './windows.ts'

export interface Drag extends EventSource<{ 'drag-ended': [window: DesktopWindow] }> {
  /**
   * Turns the drag that a page has just cancelled, the button still down, into one of files. The first path is the
   * primary one; the icon is PNG.
   */
  startFileDrag(window: DesktopWindow, paths: readonly string[], icon?: Uint8Array): Promise<void>
}
