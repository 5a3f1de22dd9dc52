import { useEffect, useId, useState, type KeyboardEvent, type RefObject } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { IconButton } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { CloseIcon, SearchIcon } from '../../ui/icons.tsx'
import { useAppStore } from '../../store/app-store.ts'
import { chosenOf } from '../../store/selection.ts'
import { SearchBarAi } from '../ai/ai-button.tsx'
import { cardElementId } from '../card/card-focus.ts'
import { createDebouncedCommit } from './debounced-commit.ts'
import { useTypewriterPlaceholder } from './typewriter-placeholder.ts'
import './search-bar.css'

const COMMIT_DELAY_MS = 90
/** Keys that act on the results, which must by then be those of the whole text. */
const COMMITTING_KEYS = new Set(['Enter', 'Escape', 'Tab', 'ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'])

/** The field's way to the store: texts that are typed and handed on, and texts that others put there. */
function createTypedText(start: string, onChange: (text: string) => void) {
  let committed = start
  const debounced = createDebouncedCommit((text) => {
    committed = text
    onChange(text)
  }, COMMIT_DELAY_MS)
  return {
    schedule: debounced.schedule,
    flush: debounced.flush,
    isCommitted: (text: string) => text === committed,
    /** Forgets what was typed since: the text now is this one. */
    replace(text: string) {
      debounced.cancel()
      committed = text
    },
  }
}

interface SearchBarProps {
  /** The committed search text. */
  value: string
  onChange: (text: string) => void
  inputRef: RefObject<HTMLInputElement | null>
  compact: boolean
}

/** Shows what is typed at once, and hands it on after a short pause. */
export function SearchBar({ value, onChange, inputRef, compact }: SearchBarProps) {
  const [shown, setShown] = useState(value)
  const [focused, setFocused] = useState(false)
  const [typed] = useState(() => createTypedText(value, onChange))
  useEffect(() => () => typed.flush(), [typed])

  // Another part of the overlay has set or cleared the search: that wins over what was being typed.
  const [seen, setSeen] = useState(value)
  if (value !== seen) {
    setSeen(value)
    if (!typed.isCommitted(value)) setShown(value)
  }
  useEffect(() => {
    if (!typed.isCommitted(value)) typed.replace(value)
  }, [value, typed])

  // Said only once an arrow key has chosen a card: while somebody types, their own letters are what they want to hear.
  const chosenId = useAppStore(chosenOf)

  const id = useId()
  useTypewriterPlaceholder(inputRef, focused, shown !== '', compact)

  function clear() {
    typed.replace('')
    setShown('')
    onChange('')
    inputRef.current?.focus()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (COMMITTING_KEYS.has(event.key) && !event.nativeEvent.isComposing) typed.flush()
  }

  return (
    <div className={classNames('search-bar', compact && 'search-bar-compact')} role="search">
      <SearchIcon size={16} />
      <label htmlFor={id} className="visually-hidden">
        Search clips
      </label>
      <input
        ref={inputRef}
        id={id}
        type="text"
        aria-activedescendant={chosenId === null ? undefined : cardElementId(chosenId)}
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        value={shown}
        onChange={(event) => {
          setShown(event.target.value)
          typed.schedule(event.target.value)
        }}
        onKeyDown={onKeyDown}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      />
      {core().app.hasAccounts && <SearchBarAi query={shown} />}
      {shown !== '' && <IconButton icon={CloseIcon} label="Clear search" size="sm" onClick={clear} />}
    </div>
  )
}
