import { useEffect, useState, type FormEvent } from 'react'
import { FEEDBACK_CATEGORY_LABELS } from '../../packages/shared/feedback-choices.ts'
import type { FeedbackCapture } from '../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../bridge/vellumate.ts'
import { Button } from './button.tsx'
import { ClipboardCheckIcon } from './icons.tsx'
import { Select } from './menu.tsx'
import { Field, TextArea } from './text-field.tsx'
import './feedback-form.css'

const THANKS_MS = 3000
/** So few characters say nothing that could be acted on. */
const MIN_LENGTH = 10
const EMPTY = { category: '', description: '', whyItMatters: '' }

const CATEGORIES = Object.entries(FEEDBACK_CATEGORY_LABELS).map(([value, label]) => ({ value, label }))

type Written = Pick<FeedbackCapture, 'category' | 'description' | 'whyItMatters'>

/** Sends what the user wrote together with where they were. */
const submitPageFeedback = (written: Written) =>
  core().feedback.submitCapture({
    ...written,
    url: location.pathname + location.hash,
    screen: `${screen.width}x${screen.height}@${devicePixelRatio || 1}`,
    userAgent: navigator.userAgent,
  })

interface FeedbackFormProps {
  onSuccess?: () => void
  /** Fewer lines, for a small panel. */
  compact?: boolean
}

export function FeedbackForm({ onSuccess, compact = false }: FeedbackFormProps) {
  const [written, setWritten] = useState(EMPTY)
  const [step, setStep] = useState<'writing' | 'sending' | 'sent'>('writing')
  const [error, setError] = useState<string | null>(null)
  const change = (part: Partial<Written>) => setWritten((last) => ({ ...last, ...part }))
  const { category, description, whyItMatters } = written
  const lengths = [description, whyItMatters].map((text) => text.trim().length)
  const isComplete = category !== '' && lengths.every((length) => length >= MIN_LENGTH)
  const isShort = lengths.some((length) => length > 0 && length < MIN_LENGTH)

  useEffect(() => {
    if (step !== 'sent') return
    const timer = setTimeout(() => setStep('writing'), THANKS_MS)
    return () => clearTimeout(timer)
  }, [step])

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!isComplete || step === 'sending') return
    setStep('sending')
    setError(null)
    const answer = await submitPageFeedback(written).catch((reason: unknown) => ({
      ok: false as const,
      error: errorText(reason, ''),
    }))
    if (answer.ok) {
      setWritten(EMPTY)
      setStep('sent')
      onSuccess?.()
    } else {
      setError(answer.error || 'Could not send feedback. Are you signed in?')
      setStep('writing')
    }
  }

  if (step === 'sent') {
    return (
      <div className="feedback-thanks" role="status">
        <ClipboardCheckIcon size={28} />
        <strong>Thanks — we got it.</strong>
        <span>We'll review your note soon.</span>
      </div>
    )
  }
  return (
    <form className="feedback-form" onSubmit={(event) => void submit(event)}>
      <div className="field">
        <span className="feedback-label">Type *</span>
        <Select
          label="Type"
          value={category}
          placeholder="Choose one…"
          options={CATEGORIES}
          onChange={(chosen) => change({ category: chosen })}
        />
      </div>
      <Field label="What's going on? *">
        {(control) => (
          <TextArea
            {...control}
            rows={compact ? 3 : 4}
            maxLength={2000}
            placeholder="Describe the bug, idea, or question…"
            value={description}
            onChange={(event) => change({ description: event.target.value })}
          />
        )}
      </Field>
      <Field label="Why does this matter to you? *">
        {(control) => (
          <TextArea
            {...control}
            rows={compact ? 2 : 3}
            maxLength={1000}
            placeholder="How would fixing or adding this help your workflow?"
            value={whyItMatters}
            onChange={(event) => change({ whyItMatters: event.target.value })}
          />
        )}
      </Field>
      {error && (
        <p className="field-error" role="alert">
          {error}
        </p>
      )}
      <Button type="submit" busy={step === 'sending'} disabled={!isComplete}>
        {step === 'sending' ? 'Sending…' : 'Submit feedback'}
      </Button>
      <p className="field-hint">
        {isShort
          ? `Each answer needs at least ${MIN_LENGTH} characters.`
          : 'Includes your account, device, and app version to help us debug.'}
      </p>
    </form>
  )
}
