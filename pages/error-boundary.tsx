import { Component, type ErrorInfo, type ReactNode } from 'react'
import { REMOUNT_GATE, tryAutoReload } from './bridge/page-recovery.ts'
import { reportRendererError } from './bridge/vellumate.ts'
import { Button } from './ui/button.tsx'
import { RefreshIcon } from './ui/icons.tsx'
import './error-boundary.css'

const REMOUNT_DELAY_MS = 250
export const MAX_STACK_LENGTH = 12_000

/** Catches what fails while drawing: mounts the screen afresh a few times, then reloads the page, then asks the user. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }
  private remount?: ReturnType<typeof setTimeout>

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: Error, info: ErrorInfo) {
    reportRendererError({
      message: error.message,
      stack: `${error.stack}\n${info.componentStack}`.slice(0, MAX_STACK_LENGTH),
      fatal: true,
      source: 'drawing',
    })
    clearTimeout(this.remount)
    if (REMOUNT_GATE.tryAcquire()) {
      this.remount = setTimeout(() => this.setState({ failed: false }), REMOUNT_DELAY_MS)
    } else tryAutoReload()
  }

  override componentWillUnmount() {
    clearTimeout(this.remount)
  }

  override render() {
    if (!this.state.failed) return this.props.children
    return (
      <main className="page-notice" role="alert">
        <h1>Vellumate hit a snag</h1>
        <p>Your clips are safe. Reloading the overlay usually fixes this.</p>
        <Button icon={RefreshIcon} onClick={() => location.reload()}>
          Reload overlay
        </Button>
      </main>
    )
  }
}
