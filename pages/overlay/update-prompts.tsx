import type { ReactNode } from 'react'
import { Logo } from '../ui/logo.tsx'
import './update-prompts.css'

/** Follows the core's update state for everything below it. */
export function UpdateHost({ children }: { children: ReactNode }) {
  return children
}

export function MascotLogo({ size = 28 }: { size?: number }) {
  return (
    <button type="button" className="mascot-logo" aria-label="Vellumate">
      <Logo size={size} />
    </button>
  )
}

export function UpdateReadyBadge(_props: { compact?: boolean }) {
  return null
}
