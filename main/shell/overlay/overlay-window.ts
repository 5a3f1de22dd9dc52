import { RecoveryGate } from '../../../packages/shared/recovery-gate.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import type { Bounds } from '../../../platform/screen.ts'
import type { DesktopWindow, PageGone } from '../../../platform/windows.ts'
import { overlayLog } from '../../core/overlay-log.ts'
import { lockBounds } from './overlay-motion.ts'
import { reportPageGone } from './page-loss.ts'

const MAX_REBUILDS = 3
const REBUILDS_WITHIN_MS = 120_000

/** The overlay's one window, kept for the whole run and rebuilt when it or its page is lost. */
export class OverlayWindow {
  #window: DesktopWindow | null = null
  #provider: (() => DesktopWindow) | undefined
  #isQuitting = false
  readonly #rebuilds = new RecoveryGate(MAX_REBUILDS, REBUILDS_WITHIN_MS)

  constructor(
    readonly desktop: Pick<Desktop, 'app' | 'windows'>,
    /** Called whenever the window is no more: whatever it showed is over. */
    readonly onGone: () => void,
  ) {
    desktop.app.once('before-quit', () => (this.#isQuitting = true))
  }

  get current(): DesktopWindow | null {
    return this.#window
  }

  get isUsable(): boolean {
    return this.#window !== null && !this.#window.isDestroyed && !this.#window.isCrashed
  }

  setProvider(provider: () => DesktopWindow): void {
    this.#provider = provider
  }

  create(bounds: Bounds): DesktopWindow {
    const window = this.desktop.windows.create('overlay', { bounds })
    this.#window = window
    lockBounds(window, bounds)
    if (this.desktop.app.info.platform === 'darwin') floatEverywhere(window)
    window.once('closed', () => {
      if (window === this.#window) this.#forget()
    })
    window.on('page-gone', (gone) => {
      if (window === this.#window) this.#pageGone(gone)
    })
    return window
  }

  ensure(): DesktopWindow | null {
    if (this.isUsable) return this.#window
    this.discard()
    try {
      this.#window = this.#provider?.() ?? null
    } catch (error) {
      console.error('[overlay] ensureOverlayWindow failed:', (error as Error).message)
      // It may have come as far as a window without a page.
      this.discard()
    }
    return this.#window
  }

  discard(): void {
    const window = this.#window
    this.#forget()
    window?.destroy().catch(() => {})
  }

  #forget(): void {
    this.#window = null
    this.onGone()
  }

  #pageGone(gone: PageGone): void {
    const { reason } = gone
    reportPageGone('Overlay', gone)
    this.discard()
    if (this.#isQuitting || reason === 'clean-exit') return
    if (!this.#rebuilds.tryAcquire()) {
      overlayLog(`render-process-gone (${reason}); rebuild budget exhausted, deferring to next summon`)
      return
    }
    overlayLog(`render-process-gone (${reason}); rebuilding overlay window in background`)
    setImmediate(() => {
      if (!this.#isQuitting && !this.#window) this.ensure()
    })
  }
}

/** macOS: over every program, on every workspace, full-screen ones too. */
export function floatEverywhere(window: DesktopWindow): void {
  void window.setOnAllWorkspaces(true)
  void window.setAlwaysOnTop(true, 'pop-up-menu')
}
