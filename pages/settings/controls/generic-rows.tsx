import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import type { SettingItem } from '../../../packages/shared/settings-catalogue/setting-item.ts'
import { core } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { ChevronRightIcon, OpenOutsideIcon } from '../../ui/icons.tsx'
import { SegmentedControl } from '../../ui/segmented-control.tsx'
import { Switch } from '../../ui/switch.tsx'
import { SelectControl } from './select-control.tsx'
import type { RowControlProps, RowRenderer } from '../model/row-renderer.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'
import { panelForItem, useNav } from '../model/settings-navigation.ts'

/** A setting as the value of a choice: a number, or text. */
function settingValue(settings: AppSettings, key: keyof AppSettings) {
  const value = settings[key]
  return typeof value === 'number' ? value : String(value ?? '')
}

/** A switch for a setting; `read` tells whether it is on where that is more than the setting itself. */
export function toggleRow(
  key: keyof AppSettings,
  { read = (settings) => Boolean(settings[key]) }: { read?: (settings: AppSettings) => boolean } = {},
): RowRenderer {
  function Control({ row, labelId, descId, disabled }: RowControlProps) {
    const { save } = useModel()
    return (
      <Switch
        checked={read(useAppSettings())}
        onChange={(on) => void save(row.item.id, { [key]: on })}
        disabled={disabled}
        aria-labelledby={labelId}
        aria-describedby={descId}
      />
    )
  }
  return { Control }
}

/** A few choices side by side. */
function segmentedRow(key: keyof AppSettings): RowRenderer {
  function Control({ row, labelId, disabled }: RowControlProps) {
    const { save } = useModel()
    return (
      <SegmentedControl
        value={settingValue(useAppSettings(), key)}
        options={row.options.filter(({ custom }) => !custom)}
        onChange={(value) => void save(row.item.id, { [key]: value })}
        disabled={disabled}
        labelledBy={labelId}
      />
    )
  }
  return { Control }
}

/** Choices in a drop-down list. */
function selectRow(key: keyof AppSettings): RowRenderer {
  function Control({ row, descId, disabled }: RowControlProps) {
    const { save } = useModel()
    const options = row.options.filter(({ custom }) => !custom)
    return (
      <SelectControl
        value={String(settingValue(useAppSettings(), key))}
        options={options.map(({ value, label }) => ({ value: String(value), label }))}
        onChange={(picked) => {
          const option = options.find(({ value }) => String(value) === picked)
          if (option) void save(row.item.id, { [key]: option.value })
        }}
        disabled={disabled}
        label={row.title}
        describedBy={descId}
      />
    )
  }
  return { Control }
}

/** Leads to a panel of this window, else to a page in the user's browser. */
export function LinkControl({ row, labelId, disabled }: RowControlProps) {
  const { run } = useModel()
  const { openPanel } = useNav()
  const { id, link } = row.item
  const panel = panelForItem(id)
  const url = link?.url
  if (panel) {
    return (
      <Button variant="ghost" size="sm" disabled={disabled} aria-labelledby={labelId} onClick={() => openPanel(panel)}>
        Open <ChevronRightIcon size={14} />
      </Button>
    )
  }
  if (!url) return null
  return (
    <Button
      variant="ghost"
      size="sm"
      disabled={disabled}
      aria-label={`${row.title} (opens in your browser)`}
      onClick={() => void run(id, () => core().shell.openExternal(url), { tick: false })}
    >
      Open <OpenOutsideIcon size={14} />
    </Button>
  )
}

/** What the catalogue alone says about a row is enough for plain switches, choices and links. */
export function genericRenderer({ id, kind, control, appSettingsKeys, link }: SettingItem): RowRenderer | null {
  const key = appSettingsKeys?.[0]
  if (kind === 'toggle' && key) return toggleRow(key)
  if (kind === 'select' && key) return control === 'segmented' ? segmentedRow(key) : selectRow(key)
  if (kind === 'link' && (link?.url || panelForItem(id))) return { Control: LinkControl }
  return null
}
