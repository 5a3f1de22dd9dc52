import { vi } from 'vitest'
import type { MessageChannels, RequestChannels } from '../packages/shared/bridge-members.ts'
import { createMemoryDesktop } from '../platform/memory/memory-desktop.ts'
import { AssetStore } from '../main/capture/files/asset-store.ts'
import type { ForegroundSource } from '../main/capture/sources/foreground-source.ts'
import { ClipboardMonitor } from '../main/capture/clipboard-monitor.ts'
import { SharedClipboard } from '../main/capture/clipboard/shared-clipboard.ts'
import { resetSettings } from '../main/core/settings-store.ts'
import { libraryFolder } from './library-fixture.ts'
import type { CoreServices } from '../main/services/core-services.ts'
import { CurrentClip } from '../main/shell/paste/current-clip.ts'
import { createRemoteCopies } from '../main/shell/paste/remote-copies.ts'
import { createPasteHandlers } from '../main/shell/paste/paste-handlers.ts'
import { PasteTurns } from '../main/shell/paste/paste-turns.ts'
import { createPasteQueue } from '../main/shell/paste/paste-queue.ts'
import { createShareSync } from '../main/sharing/share-sync.ts'
import type { SyncDeps } from '../main/sync/create-sync-engine.ts'
import type { SyncEngine } from '../main/sync/sync-engine.ts'
import { createAccountlessSync } from '../main/sync/accountless-sync.ts'
import { registerIpcHandlers } from '../main/bridge/register-handlers.ts'

/** The system's secret storage gives the same key at every start. */
const SECRET_KEY = Buffer.alloc(32, 7)

type AnyHandler = (asking: unknown, ...args: unknown[]) => unknown
type Spies<Members extends string> = Record<Members, ReturnType<typeof vi.fn>>
const spies = <Members extends string>(...names: Members[]) =>
  Object.fromEntries(names.map((name) => [name, vi.fn()])) as Spies<Members>

/** A core with its real library, capture, paste queue and settings; the shell and the pages only write down what they hear. */
export function startCore({
  platform = 'linux' as NodeJS.Platform,
  folder = undefined as Pick<ReturnType<typeof libraryFolder>, 'folder' | 'open' | 'remove'> | undefined,
  createSync = createAccountlessSync as (deps: SyncDeps) => SyncEngine,
  foregroundSource = (): Promise<ForegroundSource> => new Promise(() => {}),
} = {}) {
  const home = folder ?? libraryFolder()
  const library = home.open()
  if (!folder) resetSettings()
  const desktop = createMemoryDesktop({ info: { platform }, secretKey: SECRET_KEY })
  const tools = { platform, run: async () => ({ ok: false, stdout: Buffer.alloc(0) }) }
  const clipboard = new SharedClipboard(desktop.clipboard, tools)
  const assetStore = new AssetStore({ rootDir: `${home.folder}/assets` })
  const lookups = {
    foregroundSource,
    entities: async () => null,
    unfurl: async () => null,
    picture: async () => null,
  }
  const monitor = new ClipboardMonitor({ database: library, clipboard, assetStore, lookups })

  const bounds = { x: 0, y: 0, width: 9, height: 9 }
  const page = desktop.windows.create('overlay', { bounds })
  const overlay = {
    ...spies('hideOverlay', 'showOverlay', 'repositionShelf', 'applyShelfBounds', 'restoreShelfBounds'),
    getOverlayWindow: () => page,
    isOverlayVisible: () => true,
  }
  const shell = {
    overlay,
    settingsWindow: { ...spies('openSettingsWindow', 'applyNativeTheme'), getSettingsWindow: () => null },
    shortcuts: spies('registerAllShortcuts', 'tryRegisterShortcut', 'pauseAllShortcuts', 'resumeAllShortcuts'),
    tray: spies('refreshTrayMenu'),
    updates: spies('onUpdateState', 'startUpdateChecker', 'stopUpdateChecker'),
    expansion: spies('syncTextExpansion'),
    pasteAutomation: spies('simulatePaste', 'isOutdated'),
    pasteTurns: new PasteTurns(desktop.keyboard),
    embeddingService: {
      ...spies('scheduleIndex'),
      isReady: vi.fn(() => false),
      semanticMatches: vi.fn(async (): Promise<unknown[]> => []),
    },
    screenshotWatcher: spies('setEnabled', 'setOnScreenshot'),
    screenRecordingWatcher: spies('setEnabled', 'setOnRecording'),
    foregroundPaste: { ...spies('setQuickPasteVisibleOrder'), pasteItemById: vi.fn(async () => true) },
    syncTrayVisibility: vi.fn(),
  }

  /** What the pages were told, and whom: "overlay", "all" or the page that asked. */
  const told: unknown[][] = []
  const events = {
    toOverlay: (...event: unknown[]) => void told.push(['overlay', ...event]),
    toEveryWindow: (...event: unknown[]) => void told.push(['all', ...event]),
    toWindow: (_window: unknown, ...event: unknown[]) => void told.push(['asking', ...event]),
  }

  const syncEngine = createSync({ library, assets: assetStore, secrets: desktop.secrets })
  const currentClip = new CurrentClip()
  const base = {
    desktop,
    events,
    library,
    clipboard,
    monitor,
    syncEngine,
    sharing: createShareSync({ syncEngine, library }),
    currentClip,
    remoteCopies: createRemoteCopies({ desktop, library, clipboard, monitor, syncEngine, currentClip }),
    backfillCaptionMetadataToCloud: vi.fn(async () => 0),
    ...shell,
  } as unknown as CoreServices
  const services = {
    ...base,
    pasteHandlers: createPasteHandlers(base),
    pasteQueue: createPasteQueue(base.foregroundPaste),
  }

  const handlers = new Map<string, AnyHandler>()
  const take = (channel: string, handler: unknown) => void handlers.set(channel, handler as AnyHandler)
  registerIpcHandlers({ handle: take, onMessage: take }, services)

  /** A request or message as a page sends it, with whatever arguments; rejects as it does for the page. */
  const ask = async <Channel extends keyof (RequestChannels & MessageChannels)>(channel: Channel, ...args: unknown[]) =>
    (await handlers.get(channel)!(page, ...args)) as Awaited<ReturnType<(RequestChannels & MessageChannels)[Channel]>>

  const stop = () => {
    monitor.stop()
    home.remove()
  }
  return {
    ...shell,
    services,
    desktop,
    library,
    monitor,
    syncEngine,
    handlers,
    page,
    told,
    ask,
    stop,
    home: home.folder,
  }
}

export type TestCore = ReturnType<typeof startCore>
