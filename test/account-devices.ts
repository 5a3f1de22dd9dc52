import { cpSync } from 'node:fs'
import { STAND_IN_BACKEND } from '../main/core/configuration.ts'
import type { ForegroundSource } from '../main/capture/sources/foreground-source.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { wireEvents } from '../main/shell/start/event-wiring.ts'
import { createSyncEngine } from '../main/sync/create-sync-engine.ts'
import { PASSWORD, providerToken, startCloud, type StandInCloud } from './cloud/start-cloud.ts'
import { deviceFolder, type DeviceFolder } from './device-folder.ts'
import { startCore } from './handler-fixture.ts'

const EDITOR: ForegroundSource = {
  appName: 'Editor',
  processName: 'editor',
  appPath: '/usr/bin/editor',
  bundleId: null,
  appIcon: null,
  sourceUrl: null,
  windowTitle: 'notes.txt',
}

const EMAIL = 'ann@example.com'

/**
 * One device of an account: the whole core with its own data folder and its own network. The user's requests go to the
 * handlers that the pages ask.
 */
async function startDevice(cloud: StandInCloud, folder: DeviceFolder, running: Set<() => Promise<void>>) {
  const wire = await cloud.openWire()
  const { on } = folder
  const core = on(() =>
    startCore({
      folder: { folder: folder.folder, open: () => new ClipboardDatabase(), remove() {} },
      foregroundSource: async () => EDITOR,
      createSync: (deps) =>
        createSyncEngine({ ...deps, backend: { configuration: STAND_IN_BACKEND, standIn: wire.address } }),
    }),
  )
  await core.desktop.secrets.open()
  const pushes = on(() => wireEvents(core.services))
  const { library, syncEngine, desktop } = core

  running.add(end)
  async function end() {
    running.delete(end)
    on(() => syncEngine.disable())
    // What still waits for an answer would do so for half a minute.
    void syncEngine.getFirestoreContext()?.cloud.close()
    pushes.stop()
    core.stop()
    await wire.close()
    library.close()
    folder.remove()
  }

  return {
    ...core,
    home: folder.home,
    on,
    wire,
    ask: ((...request: Parameters<typeof core.ask>) => on(() => core.ask(...request))) as typeof core.ask,
    state: () => syncEngine.getState(),
    texts: () => library.getAllItems().map(({ content }) => content),
    /** What a program that pastes here would get. */
    clipboard: () => desktop.clipboard.now.text,
    /** The user copies a text in some program. */
    async copy(text: string) {
      desktop.clipboard.copy({ text })
      await on(() => core.monitor.captureNow())
    },
    signIn: () => on(() => core.ask('sync:signIn', EMAIL, PASSWORD)),
    /** Without the password, which could open the account's key. */
    signInWithGoogle: () =>
      on(() => core.ask('sync:signInWithGoogle', providerToken({ sub: 'ann', email: EMAIL }), 'access')),
    end,
    /** As a power cut would: what was not yet stored is lost, and nothing of this run reaches the cloud any more. */
    async kill() {
      const after = deviceFolder()
      cpSync(folder.home, after.home, { recursive: true })
      wire.refuse()
      await end()
      const device = await startDevice(cloud, after, running)
      await device.on(() => device.syncEngine.restoreAccount())
      return device
    },
  }
}

export type AccountDevice = Awaited<ReturnType<typeof startDevice>>

/** An account that several devices share, over the cloud's own client library. */
export async function startAccount({ isEncrypted = false } = {}) {
  const cloud = await startCloud()
  const running = new Set<() => Promise<void>>()
  const first = await cloud.client(EMAIL)
  const { uid } = first.identity.user!
  if (!isEncrypted) await first.documents.set(`users/${uid}/e2e/disabled`, { at: 1 })
  return {
    cloud,
    uid,
    /** Without `autoCopy` it leaves the other devices' copies in the history. */
    async device({ byGoogle = false, autoCopy = true } = {}): Promise<AccountDevice> {
      const device = await startDevice(cloud, deviceFolder(), running)
      if (!autoCopy) await device.ask('settings:update', { autoCopyRemoteClipboard: false })
      await (byGoogle ? device.signInWithGoogle() : device.signIn())
      return device
    },
    /** The account's clips, as the cloud has them. */
    clips: () => first.documents.query({ collection: `users/${uid}/clipboard` }),
    /** Ends its devices as well. */
    async close() {
      await Promise.all([...running].map((end) => end()))
      await cloud.close()
    },
  }
}
