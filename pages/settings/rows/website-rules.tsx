import { normalizeWebsiteDomain } from '../../../packages/shared/website-rules.ts'
import { core } from '../../bridge/vellumate.ts'
import { SourceIcon } from '../../ui/source-icon.tsx'
import { SegmentedControl } from '../../ui/segmented-control.tsx'
import { mergeEntries } from '../controls/entry-list.ts'
import { AddField, SourceChips, useKnownSources } from '../controls/source-chips.tsx'
import type { RowControlProps } from '../model/row-renderer.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'

const MODES = {
  blocklist: {
    key: 'blockedWebsites',
    choice: 'Skip listed sites',
    sites: 'Sites to skip',
    meaning: 'Copies from a browser tab on a listed site (and its subdomains) are not saved.',
  },
  allowlist: {
    key: 'allowedWebsites',
    choice: 'Only listed sites',
    sites: 'Sites to save from',
    meaning:
      'Copies from a browser are saved only when the tab is on a listed site. An empty list saves from every site.',
  },
} as const

const CHOICES = (['blocklist', 'allowlist'] as const).map((value) => ({ value, label: MODES[value].choice }))

const loadSites = async () =>
  (await core().clipboard.websiteFacets()).map(({ domain }) => ({
    name: domain,
    icon: <SourceIcon size={16} url={`https://${domain}/`} />,
  }))

const normalizeSite = (entry: string) => normalizeWebsiteDomain(entry) ?? entry.trim().toLowerCase()

/** Which websites' copies are saved. Each mode has a list of its own, and keeps it while the other one holds. */
export function WebsiteRulesControl({ row, labelId, disabled }: RowControlProps) {
  const { save } = useModel()
  const settings = useAppSettings()
  const mode = settings.websiteCaptureMode === 'allowlist' ? 'allowlist' : 'blocklist'
  const { key, sites, meaning } = MODES[mode]
  const known = useKnownSources(loadSites)
  const change = (next: (listed: readonly string[]) => string[]) =>
    void save(row.item.id, (now) => ({ [key]: next(now[key]) }))

  return (
    <div className="row-editor">
      <SegmentedControl
        labelledBy={labelId}
        value={mode}
        options={CHOICES}
        disabled={disabled}
        onChange={(websiteCaptureMode) => void save(row.item.id, { websiteCaptureMode })}
      />
      <p className="source-hint">{meaning}</p>
      <SourceChips
        known={known}
        listed={settings[key]}
        onChange={change}
        emptyText="Sites you copy from in a browser show up here."
        label={sites}
        disabled={disabled}
      />
      <AddField
        label="Add a website"
        placeholder="Add a site, e.g. mail.example.com"
        onAdd={(entries) => change((listed) => mergeEntries(listed, entries, normalizeSite))}
        disabled={disabled}
      />
    </div>
  )
}
