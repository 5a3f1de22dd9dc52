import { useRef, useState, type KeyboardEvent } from 'react'
import { classNames } from '../../ui/class-names.ts'
import { Input } from '../../ui/text-field.tsx'
import './commit-fields.css'

interface CommitFieldProps {
  /** The accessible name; leave it out when `labelledBy` names the element that says it. */
  label?: string
  labelledBy?: string
  describedBy?: string
  disabled?: boolean
  placeholder?: string
  className?: string
}

/**
 * What is being typed, apart from the stored text: typing must not be undone by a change made elsewhere,
 * and nothing is stored before the field is left. Enter leaves it, Escape leaves it as it was.
 */
function usePendingText(stored: string, commit: (typed: string) => void) {
  const [typed, setTyped] = useState<string | null>(null)
  const givenUp = useRef(false)
  const before = useRef(stored)
  return {
    value: typed ?? stored,
    onFocus() {
      givenUp.current = false
      before.current = stored
      setTyped(stored)
    },
    onChange: (event: { target: { value: string } }) => setTyped(event.target.value),
    onBlur({ target }: { target: { value: string } }) {
      setTyped(null)
      // Looking at the field is no reason to undo what another window has stored meanwhile.
      if (!givenUp.current && target.value !== stored && target.value !== before.current) commit(target.value)
    },
    onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
      if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
      event.preventDefault()
      givenUp.current = event.key === 'Escape'
      event.currentTarget.blur()
    },
  }
}

interface CommitTextInputProps extends CommitFieldProps {
  value: string
  onCommit: (text: string) => void
  maxLength?: number
}

/** A line of text that is stored when the field is left. */
export function CommitTextInput({ value, onCommit, maxLength = 200, className, ...rest }: CommitTextInputProps) {
  const { label, labelledBy, describedBy, disabled, placeholder } = rest
  return (
    <Input
      {...usePendingText(value, onCommit)}
      className={classNames('commit-field', className)}
      aria-label={label}
      aria-labelledby={labelledBy}
      aria-describedby={describedBy}
      disabled={disabled}
      placeholder={placeholder}
      maxLength={maxLength}
    />
  )
}

/** The whole number that a typed text means, within its bounds; the present one when it means none. */
export function commitClampedNumber(typed: string, current: number, min = -Infinity, max = Infinity): number {
  const number = Number.parseInt(typed.trim(), 10)
  return Number.isNaN(number) ? current : Math.min(Math.max(number, min), max)
}

interface CommitNumberInputProps extends CommitFieldProps {
  value: number
  autoFocus?: boolean
  onCommit: (number: number) => void
  min?: number
  max?: number
}

/** A whole number that is stored when the field is left. */
export function CommitNumberInput({
  value,
  autoFocus,
  onCommit,
  min,
  max,
  className,
  ...rest
}: CommitNumberInputProps) {
  const { label, labelledBy, describedBy, disabled } = rest
  const pending = usePendingText(String(value), (typed) => {
    const number = commitClampedNumber(typed, value, min, max)
    if (number !== value) onCommit(number)
  })
  return (
    <Input
      {...pending}
      autoFocus={autoFocus}
      inputMode="numeric"
      className={classNames('commit-field commit-number', className)}
      aria-label={label}
      aria-labelledby={labelledBy}
      aria-describedby={describedBy}
      disabled={disabled}
    />
  )
}
