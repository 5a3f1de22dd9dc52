import { join } from 'node:path'
import type { Desktop } from '../../../platform/desktop.ts'
import { appFolders } from '../../../platform/folders.ts'
import type { Bridge } from '../../bridge/bridge-transport.ts'
import { createPageEvents } from '../../services/page-events.ts'
import { AssetStore } from '../../capture/files/asset-store.ts'
import { ClipboardMonitor } from '../../capture/clipboard-monitor.ts'
import { isBackendConfigured } from '../../core/configuration.ts'
import { eraseFilesWithClips } from '../../capture/file-transfers.ts'
import { ScreenRecordingWatcher, ScreenshotWatcher, wasJustCopied } from '../../capture/folder-watchers.ts'
import { setWindowLookup } from '../../capture/sources/foreground-linux.ts'
import { SharedClipboard } from '../../capture/clipboard/shared-clipboard.ts'
import { isAccountKept } from '../../core/stored-sign-in.ts'
import { aiComplete } from '../../library/ai/ai-complete.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { EmbeddingService } from '../../library/search/embedding-service.ts'
import { imageCaptioner } from '../../library/ai/image-captioner.ts'
import { searchContextEnricher } from '../../library/ai/search-context-enricher.ts'
import { createShareSync } from '../../sharing/share-sync.ts'
import { createAccountlessSync } from '../../sync/accountless-sync.ts'
import { createSyncEngine } from '../../sync/create-sync-engine.ts'
import { createCaptionBackfill } from './account-tasks.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { CurrentClip } from '../paste/current-clip.ts'
import { createForegroundPaste } from '../paste/foreground-paste.ts'
import { createGlobalShortcuts } from '../global-shortcuts.ts'
import { createOverlay } from '../overlay/overlay.ts'
import { createPasteAutomation } from '../paste/paste-automation.ts'
import { createPasteHandlers } from '../paste/paste-handlers.ts'
import { createPasteQueue } from '../paste/paste-queue.ts'
import { PasteTurns } from '../paste/paste-turns.ts'
import { createRemoteCopies } from '../paste/remote-copies.ts'
import { createSettingsWindow } from '../settings-window.ts'
import { createTextExpansion } from '../paste/text-expansion.ts'
import { createTrayMenu } from '../tray.ts'
import { createUpdateChecker } from '../update-checker.ts'

/** Makes everything that runs from start to quit, and starts none of it. */
export function createServices(desktop: Desktop, bridge: Bridge, library: ClipboardDatabase): CoreServices {
  const updates = createUpdateChecker({ desktop })
  const events = createPageEvents(bridge, () => overlay.getOverlayWindow())
  const pasteAutomation = createPasteAutomation({ desktop, events })
  const pasteTurns = new PasteTurns(desktop.keyboard, pasteAutomation.awaitsKeys)
  const overlay = createOverlay({ desktop, events, updates, pasteTurns })
  const settingsWindow = createSettingsWindow({ desktop, events })
  const shortcuts = createGlobalShortcuts({ desktop, overlay })

  const { data } = appFolders()
  const assets = new AssetStore({
    rootDir: join(data, 'vellumate-assets'),
    materializedRootDir: join(data, 'vellumate-files'),
  })
  eraseFilesWithClips({ database: library, assetStore: assets })
  const clipboard = new SharedClipboard(desktop.clipboard)
  setWindowLookup(() => desktop.screen.activeWindow())
  /** What is copied without an account is not sent either when somebody signs in later. */
  const laterIn = (queue: typeof imageCaptioner | typeof searchContextEnricher) => (id: string) => {
    if (isAccountKept()) queue.enqueue(id)
  }
  const cloud = {
    aiComplete,
    captionLater: laterIn(imageCaptioner),
    searchContextLater: laterIn(searchContextEnricher),
  }
  const monitor = new ClipboardMonitor({ database: library, clipboard, assetStore: assets, cloud })
  const syncEngine = isBackendConfigured
    ? createSyncEngine({ library, assets, secrets: desktop.secrets })
    : createAccountlessSync({ library, assets })

  const currentClip = new CurrentClip()

  const common = {
    desktop,
    events,
    library,
    clipboard,
    syncEngine,
    sharing: createShareSync({ syncEngine, library }),
    overlay,
    pasteAutomation,
    pasteTurns,
    currentClip,
    remoteCopies: createRemoteCopies({ desktop, library, clipboard, monitor, syncEngine, currentClip }),
  }
  const foregroundPaste = createForegroundPaste(common)
  const quickPaste = (id: string) => void foregroundPaste.pasteItemById(id, { bumpToFront: false })
  const tray = createTrayMenu({ desktop, library, overlay, settingsWindow, updates, quickPaste })
  return {
    ...common,
    monitor,
    settingsWindow,
    shortcuts,
    updates,
    tray,
    foregroundPaste,
    embeddingService: new EmbeddingService(library),
    screenshotWatcher: new ScreenshotWatcher(desktop.clipboard, clipboard.tools, (picture) =>
      wasJustCopied({ clipboard, library }, picture),
    ),
    screenRecordingWatcher: new ScreenRecordingWatcher(),
    pasteHandlers: createPasteHandlers(common),
    pasteQueue: createPasteQueue(foregroundPaste),
    expansion: createTextExpansion(common),
    backfillCaptionMetadataToCloud: createCaptionBackfill({ library, syncEngine, events }),
    syncTrayVisibility: (show) => (show ? tray.createTray() : tray.destroyTray()),
  }
}
