import { afterEach, beforeEach, vi } from 'vitest'
import { getPendingPushes } from '../main/core/pending-operations.ts'
import { getPullCursor } from '../main/core/sync-progress.ts'
import { SERVER_TIME, type CloudFields } from '../main/cloud/cloud.ts'
import { createCaptureRulesSync } from '../main/sync/records/capture-rules-sync.ts'
import { createClipPush } from '../main/sync/sending/clip-push.ts'
import { createCloudDeletion } from '../main/sync/deletion/cloud-deletion.ts'
import { createCloudHistoryClear } from '../main/sync/deletion/cloud-clear-history.ts'
import { createHistoryWipe } from '../main/sync/deletion/history-wipe.ts'
import { createCloudPull } from '../main/sync/receiving/cloud-pull.ts'
import { createCollectionSync } from '../main/sync/records/collection-sync.ts'
import { createFileSync } from '../main/sync/files/create-file-sync.ts'
import { createHistoryUpload } from '../main/sync/sending/history-upload.ts'
import { createLiveHandoff } from '../main/sync/sending/live-handoff.ts'
import { createMembershipSync } from '../main/sync/records/membership-sync.ts'
import { createPendingFlush } from '../main/sync/sending/pending-flush.ts'
import { createRetentionSync } from '../main/sync/records/retention-sync.ts'
import { createSnippetSync } from '../main/sync/records/snippet-sync.ts'
import { createSyncLifecycle } from '../main/sync/sync-lifecycle.ts'
import { textClip } from './library-fixture.ts'
import type { MemoryCloud } from './memory-cloud.ts'
import { bareDevice } from './bare-device.ts'

const nothing = () => {}

/** One device with all that syncs but accounts and keys: switched on by `enable`. */
export function syncingDevice(cloud: MemoryCloud, home?: string) {
  const base = bareDevice(cloud, home)
  const { context, connection, library, told, on } = base
  Object.assign(context.session, { restoreAccount: async () => connection, refreshRestoredSession: async () => {} })
  Object.assign(context.encryption, {
    loadE2ee: async () => 'off',
    isE2eeOptedOut: async () => true,
    watchKeywrap: () => nothing,
    scheduleE2eeLoadRetry: vi.fn(),
    clearE2eeLoadRetry: nothing,
    isE2eeLoadRetryScheduled: () => false,
    startListeningDeviceRequests: nothing,
    stopListeningDeviceRequests: nothing,
    stopLockedHandoffWatch: nothing,
    flushPendingSeal: () => false,
    getLocalSyncKeyReadError: () => null,
  })
  Object.assign(context, {
    push: createClipPush(context),
    deletion: createCloudDeletion(context),
    historyClear: createCloudHistoryClear(context),
    historyWipe: createHistoryWipe(context),
    pull: createCloudPull(context),
    handoff: createLiveHandoff(context),
    files: on(() => createFileSync(context)),
    historyUpload: createHistoryUpload(context),
    pending: createPendingFlush(context),
    collections: createCollectionSync(context),
    memberships: createMembershipSync(context),
    snippets: createSnippetSync(context),
    captureRules: createCaptureRulesSync(context),
    retention: createRetentionSync(context),
  })
  context.published.emitState({ enabled: false })
  const lifecycle = createSyncLifecycle(context)
  return {
    ...base,
    ...lifecycle,
    enable: () => on(lifecycle.enable),
    copy(text: string, more = {}) {
      const clip = library.upsertItem(textClip(text, more))
      return on(() => {
        context.push.noteCopy(clip)
        return context.push.pushItem(clip, { handoff: true })
      }).then(() => clip)
    },
    state: () => context.published.get(),
    cursor: () => on(() => getPullCursor('ann')),
    pendingPushes: () => on(() => getPendingPushes('ann')),
    texts: () => library.getAllItems().map(({ content }) => content),
    heard: (name: string) => told.filter(([event]) => event === name).map(([, value]) => value),
    remove() {
      on(lifecycle.disable)
      base.remove()
    },
  }
}

/**
 * Makes the devices of one account for the tests of a file. Each test begins with a new cloud and no device, and nothing
 * that they log is printed.
 */
export function syncingDevices(newCloud: () => MemoryCloud) {
  let cloud: MemoryCloud
  let devices: ReturnType<typeof syncingDevice>[]
  beforeEach(() => {
    cloud = newCloud()
    devices = []
    for (const method of ['log', 'warn', 'info'] as const) vi.spyOn(console, method).mockReturnValue()
  })
  afterEach(() => {
    devices.forEach((device) => device.remove())
    vi.restoreAllMocks()
  })
  return () => {
    const device = syncingDevice(cloud)
    devices.push(device)
    return device
  }
}

/** Clips as another device left them in the cloud, all at once. */
export const putClips = (cloud: MemoryCloud, ids: readonly string[], fields: CloudFields = {}) =>
  cloud.apply(
    ids.map((id) => ({
      kind: 'merge',
      path: `users/ann/clipboard/${id}`,
      fields: {
        id,
        type: 'text',
        hash: id,
        content: id,
        title: id,
        preview: id,
        deviceId: 'phone',
        createdAt: 1000,
        updatedAt: 1000,
        syncedAt: SERVER_TIME,
        ...fields,
      },
    })),
  )
export const putClip = (cloud: MemoryCloud, id: string, fields: CloudFields = {}) => putClips(cloud, [id], fields)
