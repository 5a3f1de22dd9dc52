import { toListItem } from '../../../packages/shared/list-item.ts'
import type { DeviceApproval, SyncState } from '../../../packages/shared/sync-records.ts'
import { getSettings } from '../../core/settings-store.ts'
import { createAccountTasks } from './account-tasks.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { pushRetentionToCloud } from '../../services/settings-effects.ts'

const SKIP_NOTICE_MS = 15_000
/** A burst of clips from the cloud ends in one retention pass. */
const POST_SYNC_RETENTION_MS = 1500

/** Tells of clips that stay on this device: the first at once, later ones together. */
function createSkipNotice(notify: (title: string, body: string) => void) {
  let lastAt = 0
  let untold: string[] = []
  return (reason: string, now = Date.now()) => {
    untold.push(reason)
    if (now - lastAt <= SKIP_NOTICE_MS) return
    lastAt = now
    const body =
      untold.length === 1
        ? `A clip wasn't synced (${reason}). It's kept on this device only.`
        : `${untold.length} clips weren't synced — kept on this device only.`
    notify('Vellumate — sync skipped', body)
    untold = []
  }
}

/** Requests of other devices that the user has not been told of yet; of a flood, only the first is told. */
export function createApprovalWatch() {
  let seen = new Set<string>()
  let isFloodTold = false
  return (pending: readonly DeviceApproval[], isFlood = false): DeviceApproval[] => {
    const fresh = pending.filter(({ id, approval }) => approval === 'review' && !seen.has(id))
    // One that leaves and comes back is told of again.
    seen = new Set(pending.filter(({ id, approval }) => seen.has(id) || approval === 'review').map(({ id }) => id))
    const told = isFlood ? fresh.slice(0, isFloodTold ? 0 : 1) : fresh
    isFloodTold = isFlood && (isFloodTold || told.length > 0)
    return told
  }
}

export function wireSync(services: CoreServices): void {
  const { desktop, events, syncEngine, sharing, monitor, overlay, settingsWindow, tray, remoteCopies } = services
  const { dialogs } = desktop
  const tellSkipped = createSkipNotice((title, body) => {
    if (dialogs.noticesSupported) void dialogs.notify({ title, body })
  })
  const freshApprovals = createApprovalWatch()
  let retentionTimer: NodeJS.Timeout | undefined
  let deleted: string[] = []
  let retentionMirroredFor: string | null = null
  let recoveryCode: string | null = null

  let sharingAccount = ''

  /** Only some accounts share with people, and who is signed in can change. */
  function followSharing({ userId, isAdmin }: SyncState): void {
    const account = `${userId} ${isAdmin}`
    if (account === sharingAccount) return
    sharingAccount = account
    sharing.startIfNeeded()
    events.toOverlay('collections:updated')
  }

  function mirrorRetention({ enabled, userId }: SyncState): void {
    if (!enabled || !userId || userId === retentionMirroredFor) return
    retentionMirroredFor = userId
    pushRetentionToCloud({ syncEngine }, getSettings())
  }

  /** Every window asks the user to write a new code down, once: the shelf comes up where none is open. */
  async function showRecoveryCode(): Promise<void> {
    if (!(await settingsWindow.getSettingsWindow()?.isVisible())) await overlay.showOverlay(getSettings())
  }

  syncEngine.setCallbacks({
    remoteItem(clip) {
      events.toOverlay('clipboard:new', toListItem(clip))
      clearTimeout(retentionTimer)
      retentionTimer = setTimeout(() => void monitor.runRetention(), POST_SYNC_RETENTION_MS)
      tray.refreshTrayMenu()
      remoteCopies.maybeAutoCopyFromHistory(clip)
    },
    remoteCopy: remoteCopies.applyHandoffAutoCopy,
    remoteRefresh() {
      events.toOverlay('clipboard:refresh')
      tray.refreshTrayMenu()
    },
    remoteDelete(ids) {
      if (ids.length === 0) return
      const isFirst = deleted.length === 0
      deleted = deleted.concat(ids)
      if (!isFirst) return
      setImmediate(() => {
        events.toOverlay('clipboard:deleted', deleted)
        deleted = []
        tray.refreshTrayMenu()
      })
    },
    remoteCollections: () => events.toEveryWindow('collections:updated'),
    remoteSnippets: () => events.toEveryWindow('snippets:updated'),
    skipped(skip) {
      events.toOverlay('sync:skipped', { reason: skip.reason })
      tellSkipped(skip.reason)
    },
    fileProgress: (progress) => events.toOverlay('file:progress', progress),
    captureRulesApplied(rules) {
      monitor.setIgnoreSettings(rules)
      events.toEveryWindow('settings:changed', getSettings())
    },
    qrLinkState: (state) => events.toEveryWindow('e2ee:qrLinkState', state),
    state(state) {
      events.toEveryWindow('sync:state', state)
      syncEngine.encryption.qrLink.authChanged(state.userId)
      mirrorRetention(state)
      followSharing(state)
      if (state.e2eeRecoveryCode && state.e2eeRecoveryCode !== recoveryCode) void showRecoveryCode()
      recoveryCode = state.e2eeRecoveryCode
      for (const { deviceName } of freshApprovals(state.pendingDeviceApprovals, state.deviceRequestFlood))
        void dialogs.notify({
          title: 'Vellumate — approve a new device?',
          body: state.deviceRequestFlood
            ? 'Several devices are asking for your encryption key at once. Open Vellumate to decline them.'
            : `${deviceName} wants to decrypt your synced clipboard. Open Vellumate to review it.`,
          onClick: () => void overlay.showOverlay(getSettings()),
        })
    },
    accountRead: createAccountTasks(syncEngine),
  })
}
