import { useState } from 'react'
import { CloseIcon } from '../../ui/icons.tsx'
import { Input } from '../../ui/text-field.tsx'
import { mergeEntries, splitEntries } from './entry-list.ts'
import './tag-list-editor.css'

interface TagListEditorProps {
  values: readonly string[]
  /** Gets what is to happen to the list, whatever the list is by then. */
  onChange: (change: (values: readonly string[]) => string[]) => void
  labelledBy?: string
  describedBy?: string
  placeholder?: string
  /** Applied to each new entry. */
  normalize?: (entry: string) => string
  disabled?: boolean
  /** Said while there is no entry. */
  emptyText?: string
}

/** A list of short texts, such as file extensions, with a field that adds to it. */
export function TagListEditor(props: TagListEditorProps) {
  const { values, onChange, labelledBy, describedBy, placeholder, normalize, disabled, emptyText } = props
  const [typed, setTyped] = useState('')

  function add(text: string) {
    const entries = splitEntries(text)
    if (entries.length === 0) return
    const merge = (current: readonly string[]) => mergeEntries(current, entries, normalize)
    if (merge(values).length > values.length) onChange(merge)
    setTyped('')
  }

  return (
    <div className="tag-list">
      {values.length > 0 ? (
        <ul aria-label="Entries">
          {values.map((value) => (
            <li key={value}>
              <code>{value}</code>
              <button
                type="button"
                aria-label={`Remove ${value}`}
                disabled={disabled}
                onClick={() => onChange((current) => current.filter((one) => one !== value))}
              >
                <CloseIcon size={12} />
              </button>
            </li>
          ))}
        </ul>
      ) : (
        emptyText && <p>{emptyText}</p>
      )}
      <Input
        value={typed}
        placeholder={placeholder}
        aria-labelledby={labelledBy}
        aria-describedby={describedBy}
        disabled={disabled}
        onChange={({ target }) => {
          if (/[,;\n]/.test(target.value)) add(target.value)
          else setTyped(target.value)
        }}
        onPaste={(event) => {
          // A field of one line would join the pasted lines to one entry.
          const text = event.clipboardData.getData('text/plain')
          if (!text.trim().includes('\n')) return
          event.preventDefault()
          add(`${typed}${text}`)
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
          event.preventDefault()
          add(typed)
        }}
        onBlur={() => add(typed)}
      />
    </div>
  )
}
