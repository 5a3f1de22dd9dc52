import { Component, type ReactNode } from 'react'
import { reportRendererError } from '../../bridge/vellumate.ts'

/** Clips come from other people's files and devices too: one that cannot be drawn must not take the shelf with it. */
export class ClipBoundary extends Component<{ children: ReactNode; instead?: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch({ message, stack }: Error) {
    reportRendererError({ message, stack, source: 'clip' })
  }

  override render() {
    const { children, instead = <p className="card-text">This clip cannot be shown.</p> } = this.props
    return this.state.failed ? instead : children
  }
}
