import { useRef, useState, type ButtonHTMLAttributes, type KeyboardEvent, type ReactNode, type RefObject } from 'react'
import { classNames } from './class-names.ts'
import { CheckIcon, ChevronDownIcon, type Icon } from './icons.tsx'
import { Popover } from './popover.tsx'
import './menu.css'

/** Arrow keys, Home, End and typed letters move the focus among the entries of a list. */
function moveAmongItems(event: KeyboardEvent<HTMLElement>, selector: string) {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)]
  const here = items.indexOf(document.activeElement as HTMLElement)
  const last = items.length - 1
  let next: number
  if (event.key === 'ArrowDown') next = here === last ? 0 : here + 1
  else if (event.key === 'ArrowUp') next = here <= 0 ? last : here - 1
  else if (event.key === 'Home') next = 0
  else if (event.key === 'End') next = last
  else if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey) {
    const letter = event.key.toLowerCase()
    const after = [...items.slice(here + 1), ...items.slice(0, here + 1)]
    next = items.findIndex(
      (item) => item === after.find((one) => one.textContent?.trim().toLowerCase().startsWith(letter)),
    )
  } else return
  event.preventDefault()
  items[next]?.focus()
}

interface MenuProps {
  open: boolean
  onClose: () => void
  opener: RefObject<HTMLElement | null>
  /** The accessible name. */
  label: string
  align?: 'start' | 'end'
  className?: string
  children: ReactNode
}

/** A menu of actions; entries are `MenuItem`s, with `MenuLabel`s between them. */
export function Menu({ open, onClose, opener, label, align, className, children }: MenuProps) {
  return (
    <Popover
      open={open}
      onClose={onClose}
      opener={opener}
      align={align}
      role="menu"
      aria-label={label}
      className={classNames('menu', className)}
      onKeyDown={(event) => {
        if (event.key === 'Tab') onClose()
        else moveAmongItems(event, '[role^="menuitem"]:not(:disabled)')
      }}
    >
      {children}
    </Popover>
  )
}

interface MenuItemProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  icon?: Icon
  /** Given for entries that can be chosen: whether this one is. */
  checked?: boolean
  hint?: ReactNode
  tone?: 'danger'
}

export function MenuItem({ icon: Glyph, checked, hint, tone, className, children, ...rest }: MenuItemProps) {
  return (
    <button
      type="button"
      role={checked === undefined ? 'menuitem' : 'menuitemradio'}
      aria-checked={checked}
      data-autofocus={checked || undefined}
      className={classNames('menu-item', tone === 'danger' && 'menu-item-danger', className)}
      {...rest}
    >
      {Glyph && <Glyph size={15} />}
      <span className="menu-item-text">{children}</span>
      {hint && <span className="menu-item-hint">{hint}</span>}
      {checked && <CheckIcon size={14} className="menu-item-check" />}
    </button>
  )
}

export const MenuLabel = ({ children }: { children: ReactNode }) => <div className="menu-label">{children}</div>

interface SelectProps<Value extends string> {
  /** The accessible name, which the present value follows. */
  label: string
  describedBy?: string
  value: Value
  options: readonly { value: Value; label: string; icon?: Icon }[]
  onChange: (value: Value) => void
  disabled?: boolean
  /** Shown while the value is none of the options. */
  placeholder?: string
  className?: string
}

/** One choice of many, shown as its present value. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, describedBy, value, options, onChange, disabled, placeholder, className } = props
  const opener = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const shown = options.find((option) => option.value === value)?.label ?? placeholder ?? value
  return (
    <>
      <button
        ref={opener}
        type="button"
        className={classNames('select', className)}
        aria-haspopup="menu"
        aria-expanded={open}
        aria-label={`${label}: ${shown}`}
        aria-describedby={describedBy}
        disabled={disabled}
        onClick={() => setOpen(!open)}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
          event.preventDefault()
          setOpen(true)
        }}
      >
        <span>{shown}</span>
        <ChevronDownIcon size={14} />
      </button>
      <Menu open={open} onClose={() => setOpen(false)} opener={opener} label={label}>
        {options.map((option) => (
          <MenuItem
            key={option.value}
            icon={option.icon}
            checked={option.value === value}
            onClick={() => {
              setOpen(false)
              if (option.value !== value) onChange(option.value)
            }}
          >
            {option.label}
          </MenuItem>
        ))}
      </Menu>
    </>
  )
}
