import type { ReactNode } from 'react'
import type { Icon } from '../ui/icons.tsx'
import { IconBubble } from './icon-bubble.tsx'
import './demo-parts.css'

interface DemoFrameProps {
  icon: Icon
  title: string
  lead: string
  children: ReactNode
}

/** A step in which something happens: one column under its heading. */
export const DemoFrame = ({ icon, title, lead, children }: DemoFrameProps) => (
  <div className="demo">
    <IconBubble icon={icon} small />
    <h2 aria-live="polite">{title}</h2>
    <p className="step-lead" aria-live="polite">
      {lead}
    </p>
    {children}
  </div>
)

export const PulsingDot = () => <span className="pulsing-dot" />

export const KeyBadge = ({ children }: { children: string }) => <kbd className="key-badge">{children}</kbd>
