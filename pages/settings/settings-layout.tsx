import { useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { groupsForPlatform } from '../../packages/shared/settings-catalogue/resolve-settings.ts'
import type { SettingsGroup, SettingsGroupId } from '../../packages/shared/settings-catalogue/setting-item.ts'
import { SETTINGS_GROUPS } from '../../packages/shared/settings-catalogue/settings-groups.ts'
import type { SettingsSearchResult } from '../../packages/shared/settings-catalogue/settings-search.ts'
import { core } from '../bridge/vellumate.ts'
import { Button } from '../ui/button.tsx'
import { pressedLetter } from '../ui/pressed-letter.ts'
import { isMacPlatform } from '../ui/shortcut-labels.ts'
import { GroupPane } from './group-pane.tsx'
import { useKeptFocus } from './kept-focus.ts'
import { SettingGlyph } from './setting-glyph.tsx'
import { useModel } from './model/settings-model.ts'
import { ACCOUNT_GROUPS, navTargetForSearchResult, useNav } from './model/settings-navigation.ts'
import { SettingsSearch } from './settings-search.tsx'
import './settings-layout.css'

/** While the settings are loaded. */
const firstGroups = () =>
  SETTINGS_GROUPS.filter(
    ({ id, platforms }) => platforms.includes('desktop') && (core().app.hasAccounts || !ACCOUNT_GROUPS.includes(id)),
  )
const PANE_ID = 'settings-pane'
const tabId = (group: SettingsGroupId) => `settings-tab-${group}`

interface GroupTabsProps {
  groups: readonly SettingsGroup[]
  /** Hidden tabs stay in the page: the pane is named after its tab. */
  hidden: boolean
}

function GroupTabs({ groups, hidden }: GroupTabsProps) {
  const { group: selected, selectGroup } = useNav()

  function onKeyDown(event: KeyboardEvent) {
    const here = groups.findIndex(({ id }) => id === selected)
    const last = groups.length - 1
    const next = {
      ArrowDown: here === last ? 0 : here + 1,
      ArrowUp: here <= 0 ? last : here - 1,
      Home: 0,
      End: last,
    }[event.key]
    const group = next === undefined ? undefined : groups[next]
    if (!group) return
    event.preventDefault()
    selectGroup(group.id)
    document.getElementById(tabId(group.id))?.focus()
  }

  return (
    <div
      className="settings-tabs"
      role="tablist"
      tabIndex={-1}
      aria-label="Settings sections"
      aria-orientation="vertical"
      hidden={hidden}
      onKeyDown={onKeyDown}
    >
      {groups.map(({ id, title, icon }) => (
        <button
          key={id}
          id={tabId(id)}
          type="button"
          role="tab"
          aria-selected={id === selected}
          // A tab counts as selected too while the pane that it controls has the focus.
          aria-controls={id === selected ? PANE_ID : undefined}
          tabIndex={id === selected ? 0 : -1}
          onClick={() => selectGroup(id)}
        >
          <SettingGlyph name={icon} size={17} />
          {title}
        </button>
      ))}
    </div>
  )
}

/** Ctrl+F, on a Mac Command+F, goes to the search box from anywhere in the window. */
function useFindKey(find: () => void) {
  useEffect(() => {
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      const { metaKey, ctrlKey, altKey } = event
      const isFind =
        pressedLetter(event) === 'f' && !altKey && (isMacPlatform ? metaKey && !ctrlKey : ctrlKey && !metaKey)
      if (!isFind) return
      event.preventDefault()
      find()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [find])
}

/** Sidebar and pane. */
export function SettingsLayout() {
  const { ctx, loadError, retryLoad } = useModel()
  const nav = useNav()
  const { group, panel, highlight, go } = nav
  const [query, setQuery] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const pane = useRef<HTMLElement>(null)
  const groups = useMemo(() => (ctx ? groupsForPlatform('desktop', ctx) : firstGroups()), [ctx])
  const [find] = useState(() => () => field.current?.select())
  useFindKey(find)
  useKeptFocus(pane)

  const hasHighlight = highlight !== null
  useLayoutEffect(() => {
    // A row that is to be shown scrolls to itself.
    if (!hasHighlight) pane.current?.scrollTo({ top: 0 })
  }, [group, panel, hasHighlight])

  function pick(result: SettingsSearchResult) {
    if (!ctx) return
    const target = navTargetForSearchResult(result, ctx)
    go(target)
    setQuery('')
    if (result.kind === 'group') requestAnimationFrame(() => document.getElementById(tabId(target.group))?.focus())
  }

  return (
    <div className="settings">
      <nav className="settings-sidebar" aria-label="Settings">
        <div className="settings-sidebar-top" data-window-drag={isMacPlatform || undefined} />
        <SettingsSearch ref={field} context={ctx} query={query} onQuery={setQuery} onPick={pick} />
        <GroupTabs groups={groups} hidden={query.trim() !== ''} />
      </nav>
      <main ref={pane} className="settings-pane">
        <div className="settings-pane-top" data-window-drag={isMacPlatform || undefined} />
        <div
          key={`${group} ${panel}`}
          id={PANE_ID}
          className="settings-content"
          role="tabpanel"
          aria-labelledby={tabId(group)}
        >
          {loadError ? (
            <div className="settings-load-error" role="alert">
              <strong>Settings couldn't load.</strong>
              <p>{loadError}</p>
              <Button size="sm" variant="outline" onClick={retryLoad}>
                Try again
              </Button>
            </div>
          ) : (
            <GroupPane groupId={group} />
          )}
        </div>
      </main>
    </div>
  )
}
