import { useRef, type KeyboardEvent } from 'react'
import type { Icon } from './icons.tsx'
import './segmented-control.css'

interface SegmentedControlProps<Value extends string> {
  /** The accessible name of the choice. */
  label: string
  value: Value
  options: readonly { value: Value; label: string; icon?: Icon }[]
  onChange: (value: Value) => void
  disabled?: boolean
}

/** One of a few choices, all in sight. Arrow keys move between them, as in any group of radio buttons. */
export function SegmentedControl<Value extends string>(props: SegmentedControlProps<Value>) {
  const { label, value, options, onChange, disabled } = props
  const group = useRef<HTMLDivElement>(null)

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    const next = (options.findIndex((option) => option.value === value) + step + options.length) % options.length
    const option = options[next]
    if (!option) return
    onChange(option.value)
    group.current?.querySelectorAll('button')[next]?.focus()
  }

  return (
    <div ref={group} className="segmented" role="radiogroup" tabIndex={-1} aria-label={label} onKeyDown={onKeyDown}>
      {options.map(({ value: one, label: text, icon: Glyph }) => (
        <button
          key={one}
          type="button"
          role="radio"
          aria-checked={one === value}
          tabIndex={one === value ? 0 : -1}
          disabled={disabled}
          onClick={() => onChange(one)}
        >
          {Glyph && <Glyph size={14} />}
          {text}
        </button>
      ))}
    </div>
  )
}
