import { useId, useState, type ComponentType } from 'react'
import { flushSync } from 'react-dom'
import { itemsForGroup, type ResolvedSetting } from '../../packages/shared/settings-catalogue/resolve-settings.ts'
import type { SettingsGroup, SettingsSection } from '../../packages/shared/settings-catalogue/setting-item.ts'
import { getSettingItem, getSettingsGroup } from '../../packages/shared/settings-catalogue/settings-catalogue.ts'
import { ChevronLeftIcon, ChevronRightIcon } from '../ui/icons.tsx'
import { CollectionsPanel } from './panels/collections-panel.tsx'
import { FeatureRequestsPanel } from './panels/feature-requests-panel.tsx'
import { RecentlyDeletedPanel } from './panels/recently-deleted-panel.tsx'
import { SnippetsPanel } from './panels/snippets-panel.tsx'
import { rendererFor } from './renderer-registry.ts'
import { SettingRow } from './setting-row.tsx'
import { useModel } from './model/settings-model.ts'
import { SETTINGS_PANEL_VIEWS, useNav, type SettingsPanelId } from './model/settings-navigation.ts'
import './group-pane.css'

const PANELS: Record<SettingsPanelId, ComponentType> = {
  snippets: SnippetsPanel,
  collections: CollectionsPanel,
  'recently-deleted': RecentlyDeletedPanel,
  'feature-requests': FeatureRequestsPanel,
}

interface SectionView {
  section: SettingsSection
  rows: ResolvedSetting[]
  /** Folded away until asked for. */
  advanced: ResolvedSetting[]
}

/** The rows under the headings of their group; rows of another group, such as the offer to sign in, come last. */
export function sectionsFor(group: SettingsGroup, rows: readonly ResolvedSetting[]): SectionView[] {
  const isOwn = ({ item }: ResolvedSetting) =>
    item.group === group.id && group.sections.some(({ id }) => id === item.section)
  const own = group.sections.map((section) => {
    const inside = rows.filter((row) => isOwn(row) && row.item.section === section.id)
    return {
      section,
      rows: inside.filter(({ item }) => !item.advanced),
      advanced: inside.filter(({ item }) => item.advanced),
    }
  })
  const others = { section: { id: '_other', title: '' }, rows: rows.filter((row) => !isOwn(row)), advanced: [] }
  return [...own, others].filter(({ rows: shown, advanced }) => shown.length + advanced.length > 0)
}

interface PaneHeaderProps {
  title: string
  subtitle: string
  back?: { label: string; onBack: () => void }
}

const PaneHeader = ({ title, subtitle, back }: PaneHeaderProps) => (
  <header className="pane-header">
    {back && (
      <button type="button" className="pane-back" aria-label={`Back to ${back.label}`} onClick={back.onBack}>
        <ChevronLeftIcon size={14} /> {back.label}
      </button>
    )}
    <h1>{title}</h1>
    <p>{subtitle}</p>
  </header>
)

/** Some settings get their controls with the feature that they belong to. */
const isDrawn = ({ item }: ResolvedSetting) => rendererFor(item.id) !== null

const RowList = ({ rows }: { rows: readonly ResolvedSetting[] }) =>
  rows.map((row) => {
    const renderer = rendererFor(row.item.id)
    return renderer && <SettingRow key={row.item.id} row={row} renderer={renderer} />
  })

/** Rows that few people need. It opens by itself for a row that is to be shown. */
function AdvancedRows({ rows }: { rows: readonly ResolvedSetting[] }) {
  const { highlight } = useNav()
  const id = useId()
  const shown = highlight && rows.some(({ item }) => item.id === highlight.item) ? highlight.seq : null
  const [choice, setChoice] = useState<{ open: boolean | null; shown: number | null }>({ open: null, shown })
  if (shown !== null && shown !== choice.shown) setChoice({ open: null, shown })
  const isOpen = choice.open ?? shown !== null
  return (
    <div className="advanced" data-advanced={isOpen ? 'open' : 'closed'}>
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={() => setChoice({ ...choice, open: !isOpen })}
      >
        <ChevronRightIcon size={14} /> Advanced
      </button>
      <div id={id} className="advanced-rows" inert={!isOpen}>
        <div>
          <RowList rows={rows} />
        </div>
      </div>
    </div>
  )
}

function SectionCard({ section, rows, advanced }: SectionView) {
  const id = useId()
  return (
    <section aria-labelledby={section.title ? id : undefined}>
      {section.title && (
        <h2 id={id} className="section-title">
          {section.title}
        </h2>
      )}
      <div className="settings-card">
        <RowList rows={rows} />
        {advanced.length > 0 && <AdvancedRows rows={advanced} />}
      </div>
    </section>
  )
}

const SkeletonRows = ({ count = 6 }: { count?: number }) => (
  <div className="settings-card skeleton-rows" aria-hidden="true">
    {Array.from({ length: count }, (_, place) => (
      <div key={place} className="setting-row">
        <i className="setting-icon" />
        <span>
          <i />
          <i />
        </span>
        <i className="switch" />
      </div>
    ))}
  </div>
)

/** What a group holds, or the panel that one of its rows opened. */
export function GroupPane({ groupId }: { groupId: string }) {
  const { ctx } = useModel()
  const { panel, openPanel } = useNav()
  const group = getSettingsGroup(groupId)
  if (!group) return null

  const owner = panel && getSettingItem(SETTINGS_PANEL_VIEWS[panel])
  if (panel && owner?.group === groupId) {
    const Panel = PANELS[panel]
    const goBack = () => {
      flushSync(() => openPanel(null))
      document.querySelector<HTMLElement>(`[data-item="${owner.id}"] .setting-control button`)?.focus()
    }
    return (
      <>
        <PaneHeader title={owner.title} subtitle={owner.subtitle} back={{ label: group.title, onBack: goBack }} />
        <Panel />
      </>
    )
  }
  return (
    <>
      <PaneHeader title={group.title} subtitle={group.subtitle} />
      {ctx ? (
        sectionsFor(group, itemsForGroup(groupId, 'desktop', ctx).filter(isDrawn)).map((view) => (
          <SectionCard key={view.section.id} {...view} />
        ))
      ) : (
        <SkeletonRows />
      )}
    </>
  )
}
