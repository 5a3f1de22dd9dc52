import { useEffect, useState, type ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'
import { CheckIcon } from '../../ui/icons.tsx'
import { Input } from '../../ui/text-field.tsx'
import { hasEntry, splitEntries, toggleEntry } from './entry-list.ts'
import './source-chips.css'

/** Something that the user has copied from. */
interface KnownSource {
  name: string
  icon: ReactNode
}

/** What the library knows when the row first shows; null until then, empty when it cannot say. */
export function useKnownSources(load: () => Promise<KnownSource[]>): readonly KnownSource[] | null {
  const [sources, setSources] = useState<KnownSource[] | null>(null)
  const [loadOnce] = useState(() => load)
  useEffect(() => {
    let isGone = false
    void loadOnce()
      .catch((error: unknown) => {
        console.warn('[settings] the sources of clips could not be listed:', error)
        return []
      })
      .then((known) => {
        if (!isGone) setSources(known)
      })
    return () => {
      isGone = true
    }
  }, [loadOnce])
  return sources
}

interface SourceChipsProps {
  known: readonly KnownSource[] | null
  listed: readonly string[]
  /** Gets what is to happen to the list, whatever the list is by then. */
  onChange: (change: (listed: readonly string[]) => string[]) => void
  /** Said when there is nothing to choose from. */
  emptyText: string
  label?: string
  labelledBy?: string
  disabled: boolean
}

/** The known sources and everything listed beside them: pressed ones are on the list. */
export function SourceChips({ known, listed, onChange, emptyText, label, labelledBy, disabled }: SourceChipsProps) {
  const names = (known ?? []).map(({ name }) => name)
  const others = listed.filter((entry) => !hasEntry(names, entry)).map((name) => ({ name, icon: null }))
  const chips = [...(known ?? []), ...others]
  if (chips.length === 0) return known && <p className="source-hint">{emptyText}</p>
  return (
    <div className="source-chips" role="group" aria-label={label} aria-labelledby={labelledBy}>
      {chips.map(({ name, icon }) => {
        const isListed = hasEntry(listed, name)
        return (
          <button
            key={name}
            type="button"
            aria-pressed={isListed}
            disabled={disabled}
            onClick={() => onChange((current) => toggleEntry(current, name))}
          >
            {icon}
            <span>{name}</span>
            {isListed && <CheckIcon size={13} />}
          </button>
        )
      })}
    </div>
  )
}

interface AddFieldProps {
  label: string
  placeholder: string
  onAdd: (entries: string[]) => void
  disabled: boolean
}

/** Adds what is not among the known sources. */
export function AddField({ label, placeholder, onAdd, disabled }: AddFieldProps) {
  const [typed, setTyped] = useState('')
  function add() {
    const entries = splitEntries(typed)
    if (entries.length === 0) return
    onAdd(entries)
    setTyped('')
  }
  return (
    <div className="add-field">
      <Input
        value={typed}
        aria-label={label}
        placeholder={placeholder}
        disabled={disabled}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
          event.preventDefault()
          add()
        }}
      />
      <Button size="sm" variant="outline" disabled={disabled || !typed.trim()} onClick={add}>
        Add
      </Button>
    </div>
  )
}
