import type { HTMLAttributes } from 'react'
import type { Icon } from './icons.tsx'
import { classNames } from './class-names.ts'
import './chip.css'

interface ChipProps extends HTMLAttributes<HTMLSpanElement> {
  icon?: Icon
  tone?: 'quiet' | 'accent' | 'warning' | 'danger'
}

/** A word about the thing that it stands on. */
export function Chip({ icon: Glyph, tone = 'quiet', className, children, ...rest }: ChipProps) {
  return (
    <span className={classNames('chip', `chip-${tone}`, className)} {...rest}>
      {Glyph && <Glyph size={12} />}
      {children}
    </span>
  )
}
