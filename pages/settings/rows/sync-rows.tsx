import { core } from '../../bridge/vellumate.ts'
import { Switch } from '../../ui/switch.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { DeviceApprovals } from './device-approvals.tsx'
import { relativeTime } from '../model/row-texts.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'

function CloudSyncToggle({ row, labelId, descId, disabled }: RowControlProps) {
  const { run, save } = useModel()
  const { cloudSyncEnabled } = useAppSettings()
  async function change(on: boolean) {
    const { enable, disable } = core().sync
    const state = await run(row.item.id, on ? enable : disable, { tick: false })
    if (state) await save(row.item.id, { cloudSyncEnabled: on })
  }
  return (
    <Switch
      checked={cloudSyncEnabled}
      onChange={(on) => void change(on)}
      disabled={disabled}
      aria-labelledby={labelId}
      aria-describedby={descId}
    />
  )
}

function CloudSyncDetail() {
  const { sync } = useModel()
  const { cloudSyncEnabled } = useAppSettings()
  if (!sync?.userId || !cloudSyncEnabled) return null
  if (sync.status === 'error' && sync.error) return <p className="text-danger">{sync.error}</p>
  if (sync.status === 'syncing') return <p>Syncing…</p>
  if (sync.status === 'offline') return <p>Offline — changes sync when you reconnect</p>
  return sync.lastSyncedAt ? <p>Last synced {relativeTime(sync.lastSyncedAt)}</p> : null
}

export const syncRows: RowTable = {
  'sync.cloudSync': { Control: CloudSyncToggle, Detail: CloudSyncDetail },
  'sync.deviceApprovals': { Control: DeviceApprovals, layout: 'stacked' },
}
