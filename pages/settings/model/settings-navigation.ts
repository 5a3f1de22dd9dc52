import { createContext, useContext, useEffect, useMemo, useState } from 'react'
import { getSettingItem } from '../../../packages/shared/settings-catalogue/settings-catalogue.ts'
import type { SettingsContext } from '../../../packages/shared/settings-catalogue/settings-context.ts'
import { parseSettingsDeepLink } from '../../../packages/shared/settings-catalogue/settings-deep-links.ts'
import type { SettingsSearchResult } from '../../../packages/shared/settings-catalogue/settings-search.ts'
import { groupsForPlatform, itemsForGroup } from '../../../packages/shared/settings-catalogue/resolve-settings.ts'
import type { SettingsGroupId } from '../../../packages/shared/settings-catalogue/setting-item.ts'
import { core } from '../../bridge/vellumate.ts'
import { parseRoute, type Route } from '../../ui/navigation.tsx'

/** The panels that take a group's place, each by the setting whose row leads there. */
export const SETTINGS_PANEL_VIEWS = {
  snippets: 'library.snippets',
  collections: 'library.collections',
  'recently-deleted': 'library.recentlyDeleted',
  'feature-requests': 'help.featureRequests',
} as const

export type SettingsPanelId = keyof typeof SETTINGS_PANEL_VIEWS

const isSettingsPanel = (value: unknown): value is SettingsPanelId =>
  typeof value === 'string' && Object.hasOwn(SETTINGS_PANEL_VIEWS, value)

/** Somewhere to go in the window. */
export interface NavTarget {
  group: SettingsGroupId
  /** The setting whose row to show. */
  item: string | null
  open: { kind: 'panel'; panel: SettingsPanelId } | { kind: 'dialog'; item: string } | null
}

interface NavState {
  group: SettingsGroupId
  panel: SettingsPanelId | null
  /** The id of the setting whose dialog is open. */
  dialog: string | null
  /** The row to bring into view; `seq` grows each time, so that the same row can flash again. */
  highlight: { item: string; seq: number } | null
  /** How many rows were brought into view so far. */
  highlights: number
}

export interface SettingsNav extends NavState {
  selectGroup: (group: SettingsGroupId) => void
  go: (target: NavTarget) => void
  /** Null closes the panel. */
  openPanel: (panel: SettingsPanelId | null) => void
  /** Opens the dialog of a setting, by its id; null closes it. */
  openDialog: (item: string | null) => void
}

/** They are empty without a cloud. */
export const ACCOUNT_GROUPS: readonly SettingsGroupId[] = ['account', 'sync', 'encryption']

export const INITIAL_NAV: NavState = { group: 'account', panel: null, dialog: null, highlight: null, highlights: 0 }

/** The panel behind a setting's row. */
export function panelForItem(itemId: string): SettingsPanelId | null {
  const panel = getSettingItem(itemId)?.link?.desktopPanel
  return isSettingsPanel(panel) ? panel : null
}

/** What a link to a setting opens besides showing its row; never anything that cannot be undone. */
function openActionFor(itemId: string): NavTarget['open'] {
  const item = getSettingItem(itemId)
  if (!item?.deepLinkOpens || item.destructive) return null
  const panel = panelForItem(itemId)
  if (panel) return { kind: 'panel', panel }
  return item.kind === 'action' ? { kind: 'dialog', item: itemId } : null
}

const firstGroup = (context: SettingsContext): SettingsGroupId =>
  groupsForPlatform('desktop', context)[0]?.id ?? 'account'

const listedGroup = (group: SettingsGroupId | null | undefined, context: SettingsContext): SettingsGroupId =>
  groupsForPlatform('desktop', context).find(({ id }) => id === group)?.id ?? firstGroup(context)

function isRowShown(itemId: string, context: SettingsContext): boolean {
  const rows = itemsForGroup(getSettingItem(itemId)?.group ?? '', 'desktop', context)
  return rows.some((row) => row.item.id === itemId && !row.signInPrompt)
}

function navTargetForItem(itemId: string, context: SettingsContext, open: boolean): NavTarget {
  const group = listedGroup(getSettingItem(itemId)?.group, context)
  if (!isRowShown(itemId, context)) return { group, item: null, open: null }
  return { group, item: itemId, open: open ? openActionFor(itemId) : null }
}

export function navTargetFromLink(link: string, context: SettingsContext): NavTarget | null {
  const target = parseSettingsDeepLink(link, 'desktop')
  if (!target) return null
  if (target.item) return navTargetForItem(target.item, context, true)
  return { group: listedGroup(target.group, context), item: null, open: null }
}

export function navTargetForSearchResult(result: SettingsSearchResult, context: SettingsContext): NavTarget {
  if (result.kind === 'group') return { group: result.group.id, item: null, open: null }
  return navTargetForItem(result.item.item.id, context, Boolean(result.signInFor?.length))
}

export function applyNavTarget(state: NavState, { group, item, open }: NavTarget): NavState {
  const highlights = state.highlights + (item ? 1 : 0)
  return {
    group,
    panel: open?.kind === 'panel' ? open.panel : null,
    dialog: open?.kind === 'dialog' ? open.item : state.dialog,
    highlight: item ? { item, seq: highlights } : null,
    highlights,
  }
}

const linkFromLocation = ({ path, query, fragment }: Route) => `${path === '/' ? '/settings' : path}${query}${fragment}`

/** Where the window is; it follows the links that the core sends it to. */
export function useSettingsNav(context: SettingsContext | null): SettingsNav {
  const [state, setState] = useState<NavState>(() =>
    core().app.hasAccounts ? INITIAL_NAV : { ...INITIAL_NAV, group: 'capture' },
  )
  /** Each arrival counts, also at the address where the window is already: the user may have moved on from there. */
  const [arrival, setArrival] = useState(() => ({ count: 1, route: parseRoute(location.hash) }))
  const [handled, setHandled] = useState(0)

  useEffect(() => {
    const arrive = () => setArrival(({ count }) => ({ count: count + 1, route: parseRoute(location.hash) }))
    window.addEventListener('hashchange', arrive)
    return () => window.removeEventListener('hashchange', arrive)
  }, [])

  if (context && handled !== arrival.count) {
    setHandled(arrival.count)
    const { query, fragment } = arrival.route
    const target = query || fragment ? navTargetFromLink(linkFromLocation(arrival.route), context) : null
    if (target) setState(applyNavTarget(state, target))
    else if (handled === 0) setState({ ...state, group: firstGroup(context) })
  }

  const moves = useMemo<Omit<SettingsNav, keyof NavState>>(
    () => ({
      selectGroup: (group) => setState((now) => ({ ...now, group, panel: null, highlight: null })),
      go: (target) => setState((now) => applyNavTarget(now, target)),
      openPanel: (panel) =>
        setState((now) => {
          if (!panel) return { ...now, panel }
          const group = getSettingItem(SETTINGS_PANEL_VIEWS[panel])?.group ?? now.group
          return { ...now, group, panel, highlight: null }
        }),
      openDialog: (dialog) => setState((now) => ({ ...now, dialog })),
    }),
    [],
  )
  return useMemo(() => ({ ...state, ...moves }), [state, moves])
}

export const NavContext = createContext<SettingsNav | null>(null)

export function useNav(): SettingsNav {
  const nav = useContext(NavContext)
  if (!nav) throw new Error('Settings rows need a NavContext')
  return nav
}
