import { createContext, useCallback, useContext, useId, useMemo, useRef, useState, type ReactNode } from 'react'
import type { ConfirmCopy } from '../../../packages/shared/settings-catalogue/confirm-copy.ts'
import { Button } from '../../ui/button.tsx'
import { Input } from '../../ui/text-field.tsx'
import { SettingsDialog } from './settings-dialog.tsx'
import './confirm.css'

/** `cancelLabel` is "Cancel" when absent. */
type ConfirmWords = Omit<ConfirmCopy, 'cancelLabel'> & Partial<Pick<ConfirmCopy, 'cancelLabel'>>

export interface ConfirmRequest {
  copy: ConfirmWords
  destructive: boolean
}

/** Asks the user; true for yes. A newer question answers the one before it with no. */
export type Confirm = (request: ConfirmRequest) => Promise<boolean>

const ConfirmContext = createContext<Confirm | null>(null)

export function useConfirm(): Confirm {
  const confirm = useContext(ConfirmContext)
  if (!confirm) throw new Error('Questions need a ConfirmProvider')
  return confirm
}

export const canConfirm = ({ typeToConfirm }: ConfirmWords, typed: string) =>
  !typeToConfirm || typed.trim() === typeToConfirm

interface QuestionProps {
  request: ConfirmRequest
  open: boolean
  onAnswer: (yes: boolean) => void
}

function Question({ request: { copy, destructive }, open, onAnswer }: QuestionProps) {
  const [typed, setTyped] = useState('')
  const fieldId = useId()
  const { title, body, confirmLabel, cancelLabel = 'Cancel', typeToConfirm: word } = copy
  const isReady = canConfirm(copy, typed)
  // Yes never has the first focus: Enter pressed at once means no.
  const actions = (
    <>
      <Button variant="outline" data-autofocus={!word || undefined} onClick={() => onAnswer(false)}>
        {cancelLabel}
      </Button>
      <Button variant={destructive ? 'destructive' : 'default'} disabled={!isReady} onClick={() => onAnswer(true)}>
        {confirmLabel}
      </Button>
    </>
  )
  return (
    <SettingsDialog
      role="alertdialog"
      hideClose
      open={open}
      onClose={() => onAnswer(false)}
      title={title}
      description={body}
      actions={actions}
    >
      {word && (
        <div className="confirm-word">
          <label htmlFor={fieldId}>
            Type <strong>{word}</strong> to confirm
          </label>
          <Input
            id={fieldId}
            data-autofocus
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={(event) => {
              if (event.key === 'Enter' && isReady) onAnswer(true)
            }}
          />
        </div>
      )}
    </SettingsDialog>
  )
}

/** Lets everything inside it ask the user, one question at a time. */
export function ConfirmProvider({ children }: { children: ReactNode }) {
  const settle = useRef<((yes: boolean) => void) | null>(null)
  /** The latest question, kept while its dialog fades. */
  const [question, setQuestion] = useState<{ request: ConfirmRequest; number: number; open: boolean } | null>(null)

  const confirm = useCallback<Confirm>((request) => {
    settle.current?.(false)
    return new Promise((resolve) => {
      settle.current = resolve
      setQuestion((last) => ({ request, number: (last?.number ?? 0) + 1, open: true }))
    })
  }, [])

  function answer(yes: boolean) {
    settle.current?.(yes)
    settle.current = null
    setQuestion((last) => last && { ...last, open: false })
  }

  const page = useMemo(() => <ConfirmContext value={confirm}>{children}</ConfirmContext>, [confirm, children])
  return (
    <>
      {page}
      {question && <Question key={question.number} request={question.request} open={question.open} onAnswer={answer} />}
    </>
  )
}
