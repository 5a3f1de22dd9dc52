import './select-control.css'

interface SelectControlProps {
  value: string
  options: readonly { value: string; label: string }[]
  onChange: (value: string) => void
  disabled?: boolean
  labelledBy?: string
  describedBy?: string
}

/** One of several choices, folded away: the system's own list. */
export function SelectControl({ value, options, onChange, disabled, labelledBy, describedBy }: SelectControlProps) {
  return (
    <select
      className="input select"
      value={value}
      disabled={disabled}
      aria-labelledby={labelledBy}
      aria-describedby={describedBy}
      onChange={({ target }) => onChange(target.value)}
    >
      {options.map((option) => (
        <option key={option.value} value={option.value}>
          {option.label}
        </option>
      ))}
    </select>
  )
}
