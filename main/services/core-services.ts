import type { Desktop } from '../../platform/desktop.ts'
import type { PageEvents } from './page-events.ts'
import type { ClipboardMonitor } from '../capture/clipboard-monitor.ts'
import type { ScreenRecordingWatcher, ScreenshotWatcher } from '../capture/folder-watchers.ts'
import type { SharedClipboard } from '../capture/clipboard/shared-clipboard.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { EmbeddingService } from '../library/search/embedding-service.ts'
import type { ShareSync } from '../sharing/share-sync.ts'
import type { SyncEngine } from '../sync/sync-engine.ts'
import type { CurrentClip } from '../shell/paste/current-clip.ts'
import type { ForegroundPaste } from '../shell/paste/foreground-paste.ts'
import type { GlobalShortcuts } from '../shell/global-shortcuts.ts'
import type { Overlay } from '../shell/overlay/overlay.ts'
import type { PasteAutomation } from '../shell/paste/paste-automation.ts'
import type { PasteHandlers } from '../shell/paste/paste-handlers.ts'
import type { PasteQueue } from '../shell/paste/paste-queue.ts'
import type { RemoteCopies } from '../shell/paste/remote-copies.ts'
import type { SettingsWindow } from '../shell/settings-window.ts'
import type { PasteTurns } from '../shell/paste/paste-turns.ts'
import type { TextExpansion } from '../shell/paste/text-expansion.ts'
import type { Tray } from '../shell/tray.ts'
import type { UpdateChecker } from '../shell/update-checker.ts'

/** Everything that runs from start to quit, one of each. Start-up makes them; request handlers and events use them. */
export interface CoreServices {
  desktop: Desktop
  /** The way to the pages. */
  events: PageEvents

  library: ClipboardDatabase
  embeddingService: EmbeddingService
  clipboard: SharedClipboard
  monitor: ClipboardMonitor
  screenshotWatcher: ScreenshotWatcher
  screenRecordingWatcher: ScreenRecordingWatcher
  syncEngine: SyncEngine
  sharing: ShareSync

  overlay: Overlay
  settingsWindow: SettingsWindow
  shortcuts: GlobalShortcuts
  tray: Tray
  updates: UpdateChecker
  pasteAutomation: PasteAutomation
  pasteTurns: PasteTurns
  expansion: TextExpansion
  foregroundPaste: ForegroundPaste
  pasteQueue: PasteQueue
  pasteHandlers: PasteHandlers
  currentClip: CurrentClip

  remoteCopies: RemoteCopies
  backfillCaptionMetadataToCloud(options?: { force?: boolean }): Promise<number>
  /** Creates or removes the tray icon. */
  syncTrayVisibility(show: boolean): void
}
