import type { KeyboardEvent } from 'react'
import { HEARD_ABOUT_DETAIL_MAX, HEARD_ABOUT_OPTIONS } from '../../packages/shared/feedback-choices.ts'
import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import { CheckIcon } from '../ui/icons.tsx'
import { Input, TextArea } from '../ui/text-field.tsx'
import type { Choice } from './choices.ts'
import './question-widgets.css'

const PAIN_DETAIL_MAX = 1000

interface PillsProps {
  /** The question that the choices answer. */
  label: string
  choices: readonly Choice[]
  isChosen: (id: string) => boolean
  onPick: (id: string) => void
}

function Pills({ label, choices, isChosen, onPick }: PillsProps) {
  const hasAnswer = choices.some(({ id }) => isChosen(id))

  /** Each choice is a stop of the Tab key; arrow keys move between them too. */
  function onKeyDown(event: KeyboardEvent<HTMLButtonElement>) {
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    const pills = [...(event.currentTarget.parentElement?.querySelectorAll('button') ?? [])]
    const here = pills.indexOf(event.currentTarget)
    pills[(here + step + pills.length) % pills.length]?.focus()
  }

  return (
    <div className="choice-pills" role="group" aria-label={label}>
      {choices.map(({ id, label: text, icon: Glyph }, i) => (
        <button
          key={id}
          type="button"
          aria-pressed={isChosen(id)}
          data-autofocus={(i === 0 && !hasAnswer) || undefined}
          onKeyDown={onKeyDown}
          onClick={() => onPick(id)}
        >
          {Glyph && <Glyph size={17} />}
          {text}
          {isChosen(id) && <CheckIcon size={15} />}
        </button>
      ))}
    </div>
  )
}

interface ChoicesProps {
  label: string
  choices: readonly Choice[]
  value: string | undefined
  onPick: (id: string) => void
}

/** One answer, which can be changed but not taken back. */
export const Choices = ({ value, ...rest }: ChoicesProps) => <Pills isChosen={(id) => id === value} {...rest} />

interface MultiChoicesProps {
  label: string
  choices: readonly Choice[]
  value: readonly string[] | undefined
  onToggle: (id: string) => void
}

export const MultiChoices = ({ value = [], onToggle, ...rest }: MultiChoicesProps) => (
  <Pills isChosen={(id) => value.includes(id)} onPick={onToggle} {...rest} />
)

export function PainDetail({ value, onChange }: { value: string; onChange: (text: string) => void }) {
  return (
    <>
      <p className="step-lead" aria-live="polite">
        Optional, but it helps us show you exactly how Vellumate fixes it. What you write stays on this device.
      </p>
      <TextArea
        data-autofocus
        aria-label="The last time it cost you"
        rows={4}
        placeholder="e.g. I copied a meeting link, got distracted, copied something else, and lost it — had to ask the host to resend."
        value={value}
        onChange={(event) => onChange(event.target.value.slice(0, PAIN_DETAIL_MAX))}
      />
      <p className="pain-detail-count">{`${value.length}/${PAIN_DETAIL_MAX}`}</p>
    </>
  )
}

const DETAIL_HINTS: Partial<Record<string, string>> = {
  other: 'Where was it?',
  reddit: 'Which subreddit? (optional)',
}

type Heard = NonNullable<OnboardingAnswers['heardAbout']>

export function HeardAbout({ value, onChange }: { value: Heard | undefined; onChange: (heard: Heard) => void }) {
  return (
    <>
      <p className="step-lead" aria-live="polite">
        Optional — it helps a tiny team know what’s working.
      </p>
      <Choices
        label="Where you heard about Vellumate"
        choices={HEARD_ABOUT_OPTIONS}
        value={value?.option}
        onPick={(option) => onChange({ option, detail: value?.detail ?? null })}
      />
      {value?.option && (
        <Input
          aria-label="Details"
          placeholder={DETAIL_HINTS[value.option] ?? 'Anything to add? (optional)'}
          value={value.detail ?? ''}
          onChange={(event) =>
            onChange({ option: value.option, detail: event.target.value.slice(0, HEARD_ABOUT_DETAIL_MAX) })
          }
        />
      )}
    </>
  )
}
