import { useState, type FormEvent, type RefObject } from 'react'
import { Button } from '../../ui/button.tsx'
import { Popover } from '../../ui/popover.tsx'
import { Input } from '../../ui/text-field.tsx'

interface NameEditorProps {
  title: string
  start: string
  opener: RefObject<HTMLElement | null>
  onClose: () => void
  /** Gets the name without spaces around it, never an empty one. */
  onSave: (name: string) => void
}

/** Asks for the name of a collection. */
export function NameEditor({ title, start, opener, onClose, onSave }: NameEditorProps) {
  const [name, setName] = useState(start)

  function submit(event: FormEvent) {
    event.preventDefault()
    onClose()
    if (name.trim()) onSave(name.trim())
  }

  return (
    <Popover open onClose={onClose} opener={opener} role="dialog" aria-label={title} className="name-editor">
      <form onSubmit={submit}>
        <h2>{title}</h2>
        <Input
          data-autofocus=""
          aria-label="Collection name"
          placeholder="Collection name"
          value={name}
          onChange={(event) => setName(event.target.value)}
          onFocus={(event) => event.target.select()}
        />
        <Button type="submit" size="sm">
          Save
        </Button>
      </form>
    </Popover>
  )
}
