import type { ButtonHTMLAttributes } from 'react'
import { classNames } from './class-names.ts'
import './switch.css'

interface SwitchProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'onChange' | 'children'> {
  checked: boolean
  onChange: (checked: boolean) => void
  /** The accessible name; leave it out when a label or `aria-labelledby` names the switch. */
  label?: string
}

export function Switch({ checked, onChange, label, className, ...rest }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      className={classNames('switch', className)}
      onClick={() => onChange(!checked)}
      {...rest}
    >
      <span className="switch-knob" />
    </button>
  )
}
