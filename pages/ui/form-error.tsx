import { useId, useLayoutEffect, useRef, useState } from 'react'

interface FormErrorProps {
  /** Why the form was refused. */
  text: string | null
  /** Selects the field in the form that it is about; none when it is about no field. */
  field?: string
  className?: string
}

/** By then a screen reader has told of the focus. */
const SPOKEN_MS = 500

/** Says why a form was refused, until the user changes something in it, and leads to the field that has to change. */
export function FormError({ text, field, className = 'field-error' }: FormErrorProps) {
  const id = useId()
  const message = useRef<HTMLParagraphElement>(null)
  /** The text that the user has answered by a change. */
  const [answered, setAnswered] = useState<string | null>(null)
  if (text === null && answered !== null) setAnswered(null)
  const isShown = text !== null && text !== answered

  useLayoutEffect(() => {
    const form = message.current?.closest('form, [role="dialog"], [role="menu"]')
    if (!form) return
    const answer = () => setAnswered(text)
    const askAgain = () => setAnswered(null)
    form.addEventListener('input', answer)
    form.addEventListener('submit', askAgain)
    const faulty = field && isShown ? form.querySelector<HTMLElement>(field) : null
    faulty?.setAttribute('aria-invalid', 'true')
    faulty?.focus()
    // For who comes back to the field; with the focus now, a screen reader would speak it besides the alert.
    const timer = setTimeout(() => faulty?.setAttribute('aria-describedby', id), SPOKEN_MS)
    return () => {
      clearTimeout(timer)
      form.removeEventListener('input', answer)
      form.removeEventListener('submit', askAgain)
      faulty?.removeAttribute('aria-invalid')
      faulty?.removeAttribute('aria-describedby')
    }
  }, [id, text, field, isShown])

  if (!text) return null
  return (
    <p ref={message} id={id} className={className} role="alert" hidden={!isShown}>
      {isShown && text}
    </p>
  )
}
