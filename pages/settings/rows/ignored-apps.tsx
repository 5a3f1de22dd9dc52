import { useState } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { SourceIcon } from '../../ui/source-icon.tsx'
import { Button } from '../../ui/button.tsx'
import { PlusIcon } from '../../ui/icons.tsx'
import { mergeEntries } from '../controls/entry-list.ts'
import { AddField, SourceChips, useKnownSources } from '../controls/source-chips.tsx'
import type { RowControlProps } from '../model/row-renderer.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'

const loadApps = async () =>
  (await core().clipboard.sourceApps()).map(({ appName, bundleId, appPath, appIcon }) => ({
    name: appName,
    icon: <SourceIcon size={16} appName={appName} bundleId={bundleId} appPath={appPath} legacyIcon={appIcon} />,
  }))

/** The applications whose copies are never saved: picked from those that the user copies from, or by name. */
export function IgnoredAppsControl({ row, labelId, disabled }: RowControlProps) {
  const { save, setStatus } = useModel()
  const { ignoredApplications } = useAppSettings()
  const known = useKnownSources(loadApps)
  const [isAsking, setAsking] = useState(false)

  const change = (next: (apps: readonly string[]) => string[]) =>
    void save(row.item.id, (settings) => ({ ignoredApplications: next(settings.ignoredApplications) }))
  const add = (names: string[]) => change((apps) => mergeEntries(apps, names))

  async function addLastUsed() {
    setAsking(true)
    const { appName } = await core()
      .source.currentApp()
      .catch(() => ({ appName: null }))
    setAsking(false)
    if (appName) add([appName])
    else setStatus(row.item.id, { state: 'error', message: 'No app to add yet. Type its name instead.' })
  }

  return (
    <div className="row-editor">
      <SourceChips
        known={known}
        listed={ignoredApplications}
        onChange={change}
        emptyText="Apps you copy from show up here, ready to exclude."
        labelledBy={labelId}
        disabled={disabled}
      />
      <AddField label="Add an app by name" placeholder="Add by name, e.g. KeePassXC" onAdd={add} disabled={disabled} />
      <Button
        size="sm"
        variant="ghost"
        className="row-editor-aside"
        icon={PlusIcon}
        disabled={disabled || isAsking}
        onClick={() => void addLastUsed()}
      >
        {isAsking ? 'Adding…' : 'Add the last app you used'}
      </Button>
    </div>
  )
}
