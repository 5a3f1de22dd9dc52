import { useRef, type KeyboardEvent } from 'react'
import { CAPTURE_MODE_OPTIONS, type CaptureMode } from '../../packages/shared/capture-policy.ts'
import { Chip } from './chip.tsx'
import './capture-mode-picker.css'

interface CaptureModePickerProps {
  value: CaptureMode
  onChange: (mode: CaptureMode) => void
  /** The accessible name; leave it out when `labelledBy` names the element that says it. */
  label?: string
  labelledBy?: string
  /** Leaves out the longer explanations. */
  compact?: boolean
}

/** What a copy does to the history: one card a mode, which says what it means. */
export function CaptureModePicker(props: CaptureModePickerProps) {
  const { value, onChange, label, labelledBy, compact = false } = props
  const group = useRef<HTMLDivElement>(null)

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    const here = CAPTURE_MODE_OPTIONS.findIndex(({ id }) => id === value)
    const next = (here + step + CAPTURE_MODE_OPTIONS.length) % CAPTURE_MODE_OPTIONS.length
    group.current?.querySelectorAll('button')[next]?.focus()
    onChange(CAPTURE_MODE_OPTIONS[next]!.id)
  }

  return (
    <div
      ref={group}
      role="radiogroup"
      tabIndex={-1}
      aria-label={label}
      aria-labelledby={labelledBy}
      className="capture-modes"
      onKeyDown={onKeyDown}
    >
      {CAPTURE_MODE_OPTIONS.map(({ id, label: name, recommended, summary, detail }) => (
        <button
          key={id}
          type="button"
          role="radio"
          aria-checked={id === value}
          tabIndex={id === value ? 0 : -1}
          onClick={() => onChange(id)}
        >
          <span className="capture-mode-name">
            <span className="capture-mode-dot" />
            {name}
          </span>
          <span className="capture-mode-summary">{summary}</span>
          {!compact && <span className="capture-mode-summary">{detail}</span>}
          {recommended && <Chip tone="accent">Recommended</Chip>}
        </button>
      ))}
    </div>
  )
}
