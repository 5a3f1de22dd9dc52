import type { ButtonHTMLAttributes, Ref } from 'react'
import type { Icon } from './icons.tsx'
import { Spinner } from './spinner.tsx'
import { classNames } from './class-names.ts'
import './button.css'

type ButtonVariant = 'default' | 'secondary' | 'ghost' | 'destructive' | 'outline'
type ButtonSize = 'default' | 'sm' | 'lg' | 'icon'

/** The class names of a button's look, for a link that should look like one. */
export const buttonVariants = (variant: ButtonVariant = 'default', size: ButtonSize = 'default') =>
  `button button-${variant} button-size-${size}`

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  variant?: ButtonVariant
  size?: ButtonSize
  icon?: Icon
  /** Shows a spinner in place of the icon and takes no press. */
  busy?: boolean
  ref?: Ref<HTMLButtonElement>
}

export function Button({
  variant,
  size,
  icon: Glyph,
  busy = false,
  className,
  children,
  disabled,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      className={classNames(buttonVariants(variant, size), className)}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      {...rest}
    >
      {busy ? <Spinner size={14} /> : Glyph && <Glyph size={15} />}
      {children}
    </button>
  )
}

interface IconButtonProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'children'> {
  icon: Icon
  /** The accessible name, shown as tooltip too. */
  label: string
  size?: 'default' | 'sm'
  /** For a button that switches something: whether it is on. */
  pressed?: boolean
  filled?: boolean
  ref?: Ref<HTMLButtonElement>
}

export function IconButton({
  icon: Glyph,
  label,
  size = 'default',
  pressed,
  filled,
  className,
  ...rest
}: IconButtonProps) {
  return (
    <button
      type="button"
      className={classNames('icon-button', size === 'sm' && 'icon-button-sm', className)}
      aria-label={label}
      aria-pressed={pressed}
      data-tooltip={label}
      {...rest}
    >
      <Glyph size={size === 'sm' ? 14 : 17} filled={filled} />
    </button>
  )
}
