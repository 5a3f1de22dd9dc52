import { useId, useState, type FormEvent } from 'react'
import type { ClipType } from '../../../packages/shared/clip.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { CloseIcon } from '../../ui/icons.tsx'
import { FormError } from '../../ui/form-error.tsx'
import { Input } from '../../ui/text-field.tsx'
import './panels.css'

const ALL_TYPES: readonly ClipType[] = ['text', 'richtext', 'html', 'image', 'file', 'url', 'code']

export interface CollectionDraft {
  /** Null for a new collection. */
  id: string | null
  name: string
  /** In the order chosen. */
  types: ClipType[]
  sourceApps: string[]
}

interface CollectionEditorProps {
  draft: CollectionDraft
  /** Why it could not be saved. */
  error: string | null
  onChange: (draft: CollectionDraft) => void
  onSave: (draft: CollectionDraft) => void
  onCancel: () => void
}

export function CollectionEditor({ draft, error, onChange, onSave, onCancel }: CollectionEditorProps) {
  const id = useId()
  const { name, types, sourceApps } = draft
  /** As typed: a comma just typed must not vanish with the empty name behind it. */
  const [apps, setApps] = useState(sourceApps.join(', '))

  function submit(event: FormEvent) {
    event.preventDefault()
    if (name.trim()) onSave(draft)
  }
  function typeApps(text: string) {
    setApps(text)
    const names = text.split(',').map((part) => part.trim())
    onChange({ ...draft, sourceApps: names.filter(Boolean) })
  }

  return (
    <form className="panel-form" onSubmit={submit}>
      <div className="panel-form-line">
        <Input
          autoFocus
          aria-label="Collection name"
          placeholder="Collection name…"
          value={name}
          onChange={(event) => onChange({ ...draft, name: event.target.value })}
        />
        <Button type="submit" size="sm" disabled={!name.trim()}>
          Save
        </Button>
        <IconButton icon={CloseIcon} label="Cancel" onClick={onCancel} />
      </div>
      <FormError text={error} field='[aria-label="Collection name"]' />
      <div className="field" role="group" aria-labelledby={`${id}-types`}>
        <span id={`${id}-types`} className="panel-caption">
          Match item types
        </span>
        <div className="toggle-chips">
          {ALL_TYPES.map((type) => {
            const isChosen = types.includes(type)
            const next = isChosen ? types.filter((one) => one !== type) : [...types, type]
            return (
              <button
                key={type}
                type="button"
                aria-pressed={isChosen}
                onClick={() => onChange({ ...draft, types: next })}
              >
                {type}
              </button>
            )
          })}
        </div>
      </div>
      <div className="field">
        <label htmlFor={`${id}-apps`} className="panel-caption">
          Match source apps (optional, comma-separated)
        </label>
        <Input
          id={`${id}-apps`}
          placeholder="e.g. Figma, Sketch, VS Code"
          value={apps}
          onChange={(event) => typeApps(event.target.value)}
        />
      </div>
      <p className="field-hint">
        An item matches if it satisfies the selected types AND one of these apps. Leave both empty to match everything.
      </p>
    </form>
  )
}
