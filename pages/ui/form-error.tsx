import { useId, useLayoutEffect, useRef } from 'react'

interface FormErrorProps {
  /** Why the form was refused. */
  text: string | null
  /** Selects the field in the form that it is about; none when it is about no field. */
  field?: string
  className?: string
}

/** Says why a form was refused, and takes the user to the field that has to change. */
export function FormError({ text, field, className = 'field-error' }: FormErrorProps) {
  const id = useId()
  const message = useRef<HTMLParagraphElement>(null)
  useLayoutEffect(() => {
    const said = message.current
    if (!said) return
    const form = said.closest('form, [role="dialog"], [role="menu"]')
    const faulty = field ? form?.querySelector<HTMLElement>(field) : null
    // A screen reader speaks it with the field that gets the focus; as an alert it would be heard twice.
    said.role = !faulty || faulty === document.activeElement ? 'alert' : null
    if (!faulty) return
    faulty.setAttribute('aria-invalid', 'true')
    faulty.setAttribute('aria-describedby', id)
    faulty.focus()
    return () => {
      faulty.removeAttribute('aria-invalid')
      faulty.removeAttribute('aria-describedby')
    }
  }, [id, text, field])
  if (!text) return null
  return (
    <p ref={message} id={id} className={className}>
      {text}
    </p>
  )
}
