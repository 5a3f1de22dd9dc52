import { join } from 'node:path'
import { vi } from 'vitest'
import { SIGNED_OUT_STATE, type SyncState } from '../packages/shared/sync-records.ts'
import { AssetStore } from '../main/capture/files/asset-store.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { createMemoryDesktop } from '../platform/memory/memory-desktop.ts'
import type { SyncCallbacks } from '../main/sync/sync-engine.ts'
import type { SyncContext } from '../main/sync/sync-context.ts'
import { StorageGate } from '../main/sync/sending/storage-gate.ts'
import { deviceFolder } from './device-folder.ts'
import { MemoryConnection, type MemoryCloud } from './memory-cloud.ts'

/**
 * One device of an account with a library and a connection, but no sync yet: tests of a single part put it into the
 * `context`, and `told` lists what it reported to the program. With the `home` of an earlier device it is that one's next
 * run.
 */
export function bareDevice(cloud: MemoryCloud, givenHome?: string) {
  const userId = 'ann'
  const folder = deviceFolder(givenHome)
  const { home, on } = folder
  const library = on(() => new ClipboardDatabase())
  const connection = new MemoryConnection(cloud, userId)
  const told: [keyof SyncCallbacks, unknown][] = []
  let state: SyncState = { ...SIGNED_OUT_STATE, enabled: true, userId, status: 'synced' }

  const context = {
    library,
    assets: new AssetStore({
      rootDir: join(home, 'Vellumate', 'vellumate-assets'),
      materializedRootDir: join(home, 'Vellumate', 'vellumate-files'),
    }),
    secrets: createMemoryDesktop({ secretKey: new Uint8Array(32) }).secrets,
    published: {
      get: () => state,
      emitState: (changes: Partial<SyncState>) => void (state = { ...state, ...changes }),
    },
    session: { cloud: connection, user: connection.identity.user, registerDevice: async () => {} },
    encryption: {
      accountRequiresEncryption: () => context.held.key !== null,
      recoverFromBlockedWrite: vi.fn(),
    },
    held: { key: null as Buffer | null, keyId: '', owner: userId },
    storageGate: new StorageGate(),
    callbacks: () =>
      new Proxy({} as SyncCallbacks, {
        // True: a copy of another device needs no further try.
        get: (_, name: keyof SyncCallbacks) => (value: unknown) => told.push([name, value]) > 0,
      }),
    blockedWritesUntil: 0,
    clockBehind: 0,
    handoff: { publishHandoff: vi.fn(async () => {}) },
    historyUpload: { isCatchUpOwed: () => false },
    deletion: { whenDeleted: async () => {} },
  }

  return {
    home,
    on,
    /** What the parts of sync listen in. */
    listening: { userId, cloud: connection, isCurrent: () => state.enabled },
    library,
    connection,
    told,
    context: context as unknown as SyncContext & typeof context,
    remove() {
      library.close()
      folder.remove()
    },
  }
}
