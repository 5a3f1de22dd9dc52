import type { PageGone } from '../../../platform/windows.ts'
import { addCrashBreadcrumb, recordError } from '../../core/crash-reporting.ts'

/** Writes down that the process behind a window's page has ended. */
export function reportPageGone(window: 'Overlay' | 'Settings', { reason, exitCode }: PageGone): void {
  console.error(`[${window.toLowerCase()}] render-process-gone:`, reason)
  addCrashBreadcrumb('window', 'render_process_gone', reason)
  recordError('render-process-gone', new Error(`${window} renderer exited: ${reason}; code=${exitCode}`), {
    fatal: reason === 'crashed' || reason === 'oom',
    process: 'desktop-renderer',
  })
}
