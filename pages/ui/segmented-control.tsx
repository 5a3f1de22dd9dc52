import { useRef, useState, type KeyboardEvent } from 'react'
import type { Icon } from './icons.tsx'
import './segmented-control.css'

interface SegmentedControlProps<Value extends string | number> {
  /** The accessible name; leave it out when `labelledBy` names the element that says it. */
  label?: string
  labelledBy?: string
  /** A value that is no option selects none. */
  value: Value
  options: readonly { value: Value; label: string; icon?: Icon }[]
  onChange: (value: Value) => void
  disabled?: boolean
  /** Off for choices with consequences: the arrow keys then only move, and Space or Enter chooses. */
  selectOnArrow?: boolean
}

/** One of a few choices, all in sight. Arrow keys move between them, as in any group of radio buttons. */
export function SegmentedControl<Value extends string | number>(props: SegmentedControlProps<Value>) {
  const { label, labelledBy, value, options, onChange, disabled = false, selectOnArrow = true } = props
  const group = useRef<HTMLDivElement>(null)
  /** Where the arrow keys have gone without choosing. */
  const [visited, setVisited] = useState<Value | null>(null)
  const selected = options.find((option) => option.value === value) ?? options[0]
  const tabStop = visited ?? selected?.value

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key]
    if (!step || disabled) return
    event.preventDefault()
    const segments = [...(group.current?.querySelectorAll('button') ?? [])]
    const here = segments.indexOf(document.activeElement as HTMLButtonElement)
    const next = (here + step + options.length) % options.length
    const option = options[next]
    if (!option) return
    segments[next]?.focus()
    if (selectOnArrow) onChange(option.value)
    else setVisited(option.value)
  }

  return (
    <div
      ref={group}
      className="segmented"
      role="radiogroup"
      tabIndex={-1}
      aria-label={label}
      aria-labelledby={labelledBy}
      aria-disabled={disabled || undefined}
      onKeyDown={onKeyDown}
    >
      {options.map(({ value: one, label: text, icon: Glyph }) => (
        <button
          key={one}
          type="button"
          role="radio"
          aria-checked={one === value}
          tabIndex={one === tabStop ? 0 : -1}
          disabled={disabled}
          onBlur={() => setVisited(null)}
          onClick={() => {
            setVisited(null)
            onChange(one)
          }}
        >
          {Glyph && <Glyph size={14} />}
          {text}
        </button>
      ))}
    </div>
  )
}
