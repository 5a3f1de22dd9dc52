import { formatSasCode } from '../../../packages/shared/device-linking.ts'
import type { DeviceApproval } from '../../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import type { RowControlProps } from '../model/row-renderer.ts'
import { failure, useModel, useRowBusy } from '../model/settings-model.ts'
import './device-approvals.css'

const WAITING = 'Waiting for that device to show its code…'

/** What the user can do about a device, in a line. */
function approvalHint({ approval, code }: DeviceApproval): string {
  switch (approval) {
    case 'ready':
      return code ? `Code ${formatSasCode(code)} — it must match that device` : WAITING
    case 'legacy':
      return 'Older Vellumate — update it, or use your recovery code there'
    case 'elsewhere':
      return 'Being approved on another device'
    case 'review':
      return 'Review only if you are signing in on that device right now'
    default:
      return WAITING
  }
}

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

/** Every device that asks for the account's key, also those that can only be denied here. */
export function DeviceApprovals({ row: { item }, disabled }: RowControlProps) {
  const { sync, run } = useModel()
  const isBusy = useRowBusy(item.id)
  const devices = sync?.pendingDeviceApprovals ?? []
  const { reviewDevice, approveDevice, denyDevice } = core().e2ee
  const act = (action: () => Promise<IpcResult>) =>
    void run(item.id, action, { errorOf: failure('That did not work. Try again.') })

  if (devices.length === 0) return <p>No devices are waiting.</p>
  return (
    <ul className="device-approvals" aria-label="Devices waiting for approval">
      {devices.map((device) => {
        const { id, deviceName, platform, approval, code } = device
        const isReview = approval === 'review'
        const canAllow = !disabled && !isBusy && !sync?.deviceRequestFlood && (isReview || approval === 'ready')
        return (
          <li key={id}>
            <div>
              <strong>{deviceName}</strong>
              <span>{capitalised(platform)}</span>
              <p>{approvalHint(device)}</p>
            </div>
            <Button
              size="sm"
              disabled={!canAllow}
              onClick={() => act(() => (isReview ? reviewDevice(id) : approveDevice(id, code ?? '')))}
            >
              {isReview ? 'Review' : 'Codes match — Allow'}
            </Button>
            <Button
              size="sm"
              variant="outline"
              className="row-button-destructive"
              aria-label={`Deny ${deviceName}`}
              disabled={isBusy}
              onClick={() => act(() => denyDevice(id))}
            >
              Deny
            </Button>
          </li>
        )
      })}
    </ul>
  )
}
