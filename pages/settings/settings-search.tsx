import { useEffect, useId, useMemo, useRef, useState, type KeyboardEvent, type Ref } from 'react'
import { getSettingItem } from '../../packages/shared/settings-catalogue/settings-catalogue.ts'
import type { SettingsContext } from '../../packages/shared/settings-catalogue/settings-context.ts'
import { searchSettings, type SettingsSearchResult } from '../../packages/shared/settings-catalogue/settings-search.ts'
import { CloseIcon, SearchIcon } from '../ui/icons.tsx'
import { isMacPlatform } from '../ui/shortcut-labels.ts'
import { Highlighted } from './highlighted.tsx'
import { SettingGlyph } from './setting-glyph.tsx'
import './settings-search.css'

const RESULTS_SHOWN = 30

const resultKey = (result: SettingsSearchResult) =>
  result.kind === 'group' ? `group:${result.group.id}` : `item:${result.item.item.id}`

/** The two lines of a result. */
function resultLabel(result: SettingsSearchResult): { title: string; note: string } {
  if (result.kind === 'group') return { title: result.group.title, note: 'Section' }
  const { item, group, signInFor } = result
  const behind = signInFor?.[0]
  if (!behind) return { title: item.title, note: group.title }
  return { title: item.title, note: `to use ${getSettingItem(behind)?.title ?? group.title}` }
}

interface SettingsSearchProps {
  /** Null until the settings have been loaded. */
  context: SettingsContext | null
  query: string
  onQuery: (query: string) => void
  onPick: (result: SettingsSearchResult) => void
  /** The field, for the keys that lead to it. */
  ref?: Ref<HTMLInputElement>
}

/** The search of the settings window: a field with the list of what it finds below. */
export function SettingsSearch({ context, query, onQuery, onPick, ref }: SettingsSearchProps) {
  const results = useMemo(
    () => (context && query.trim() ? searchSettings(query, 'desktop', context, RESULTS_SHOWN) : []),
    [context, query],
  )
  /** The active result belongs to the query that it was chosen for. */
  const [choice, setChoice] = useState({ query: '', at: 0, byKey: false })
  const isChosen = choice.query === query
  const active = isChosen ? Math.min(choice.at, results.length - 1) : 0
  const setActive = (at: number, byKey = false) => setChoice({ query, at, byKey })
  // Named only once an arrow key has reached it: while somebody types, a screen reader told of a result takes letters
  // for its own keys.
  const spoken = isChosen && choice.byKey && results[active] ? active : null
  const best = spoken === null ? results[0] : undefined
  const list = useRef<HTMLDivElement>(null)
  const id = useId()

  useEffect(() => {
    list.current?.querySelector('[data-active]')?.scrollIntoView({ block: 'nearest' })
  }, [active, results])

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    if (event.nativeEvent.isComposing) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const result = results[active]
    if (step && result) {
      event.preventDefault()
      setActive((active + step + results.length) % results.length, true)
    } else if (event.key === 'Enter' && result) {
      event.preventDefault()
      onPick(result)
    } else if (event.key === 'Escape' && query) {
      event.preventDefault()
      event.stopPropagation()
      onQuery('')
    } else if (event.key === 'Escape') event.currentTarget.blur()
  }

  const isSearching = query.trim() !== ''
  return (
    <div className="settings-search">
      <div className="settings-search-box">
        <SearchIcon size={14} />
        {/* Without a real one, some screen readers look round for a label each time that results come. */}
        <label htmlFor={`${id}-field`} className="visually-hidden">
          Search settings
        </label>
        <input
          id={`${id}-field`}
          ref={ref}
          type="text"
          role="combobox"
          placeholder="Search"
          aria-expanded={isSearching}
          aria-controls={id}
          aria-autocomplete="list"
          aria-activedescendant={spoken === null ? undefined : `${id}-${spoken}`}
          autoComplete="off"
          spellCheck={false}
          value={query}
          onChange={({ target }) => onQuery(target.value)}
          onKeyDown={onKeyDown}
        />
        {query ? (
          <button type="button" aria-label="Clear search" onClick={() => onQuery('')}>
            <CloseIcon size={13} />
          </button>
        ) : (
          <kbd>{isMacPlatform ? '⌘F' : 'Ctrl+F'}</kbd>
        )}
      </div>
      {isSearching && results.length === 0 && context && (
        <p className="settings-search-none" role="status">
          No settings match “{query.trim()}”.
        </p>
      )}
      <p className="visually-hidden" role="status">
        {best && `${results.length === 1 ? '1 result' : `${results.length} results`}. ${resultLabel(best).title}`}
      </p>
      <div ref={list} id={id} role="listbox" aria-label="Search results" hidden={results.length === 0}>
        {results.map((result, i) => {
          const { title, note } = resultLabel(result)
          return (
            <button
              key={resultKey(result)}
              type="button"
              id={`${id}-${i}`}
              role="option"
              tabIndex={-1}
              // WebKit would join the marked part of a word to what follows.
              aria-label={`${title} ${note}`}
              aria-selected={i === spoken}
              data-active={i === active || undefined}
              onPointerMove={() => setActive(i)}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => onPick(result)}
            >
              <SettingGlyph name={result.kind === 'group' ? result.group.icon : result.item.item.icon} size={15} />
              <span className="settings-search-title">
                <Highlighted text={title} query={query} />
              </span>
              <span className="settings-search-note">{note}</span>
            </button>
          )
        })}
      </div>
    </div>
  )
}
