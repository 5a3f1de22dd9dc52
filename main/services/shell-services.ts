import type { Bounds, Display } from '../../platform/screen.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { IpcResult, PasteQueueState, UpdateState } from '../../packages/shared/vellumate-api.ts'

/** The shelf's window: where it stands, what it shows, and how it comes and goes. */
export interface Overlay {
  setOverlayWindowProvider(provider: () => DesktopWindow): void
  createOverlayWindow(settings: AppSettings): DesktopWindow
  ensureOverlayWindow(): DesktopWindow | null
  getOverlayWindow(): DesktopWindow | null
  isOverlayVisible(): boolean
  shelfDimensions(settings: Partial<AppSettings>, display?: Display): Bounds
  onboardingPanelDimensions(settings: Partial<AppSettings>, display?: Display): Bounds
  applyShelfBounds(settings: AppSettings): Promise<void>
  restoreShelfBounds(settings: Partial<AppSettings>): Promise<void>
  repositionShelf(settings: AppSettings): Promise<void>
  showSettingsPanel(settings: AppSettings): Promise<void>
  showOnboardingPanel(settings: AppSettings): Promise<void>
  showAiResultPanel(settings: AppSettings): Promise<void>
  showOverlay(settings?: Partial<AppSettings>): Promise<void>
  hideOverlay(): void
  /** True when the overlay is shown afterwards. */
  toggleOverlay(settings: AppSettings): boolean
}

export interface SettingsWindow {
  configureSettingsWindow(
    loadRoute: (window: DesktopWindow, route: string) => Promise<void>,
    onClosed?: () => void,
  ): void
  openSettingsWindow(target?: string): DesktopWindow
  getSettingsWindow(): DesktopWindow | null
  attachSettingsShortcut(window: DesktopWindow, options?: { beforeOpen?: () => void }): void
  applyNativeTheme(theme: AppSettings['theme']): void
}

export interface QuickPasteRegistration {
  ok: number
  failed: string[]
}

export interface ShortcutRegistration {
  overlay: boolean
  quickPaste: QuickPasteRegistration | null
  pasteQueue: boolean
}

export type ShortcutSettings = Pick<
  AppSettings,
  'globalShortcut' | 'quickPasteEnabled' | 'quickPasteAcceleratorPrefix' | 'pasteQueueEnabled' | 'pasteQueueAccelerator'
>

export interface GlobalShortcuts {
  registerAllShortcuts(settings: ShortcutSettings): Promise<ShortcutRegistration>
  pauseAllShortcuts(): Promise<void>
  resumeAllShortcuts(settings?: ShortcutSettings): Promise<ShortcutRegistration>
  reregisterShortcutIfLost(): Promise<boolean>
  tryRegisterShortcut(accelerator: string): Promise<boolean>
  tryRegisterQuickPastePrefix(prefix: string): Promise<QuickPasteRegistration>
  setQuickPasteSlotHandler(handler: (slot: number) => void): void
  setPasteQueueNextHandler(handler: () => void): void
}

export interface TrayCaptureHandlers {
  pause(until: number): void
  resume(): void
  keep(): void
}

export interface Tray {
  createTray(): void
  destroyTray(): void
  /** Rebuilds status and menu a moment later, once for many calls. */
  refreshTrayMenu(): void
  setTrayCaptureHandlers(handlers: TrayCaptureHandlers): void
}

export interface UpdateChecker {
  startUpdateChecker(): void
  stopUpdateChecker(): void
  checkForUpdates(manual?: boolean): Promise<UpdateState>
  requestBackgroundUpdateCheck(): void
  applyUpdate(): Promise<void>
  getUpdateState(): UpdateState
  onUpdateState(listener: (state: UpdateState) => void): () => void
}

/** Keystrokes into the program in front. */
export interface PasteAutomation {
  /** Settles, and never fails, when the keys have been sent or nothing could be done. */
  simulatePaste(): Promise<void>
  simulateBackspaces(count: number): Promise<void>
  notifyPasteFailed(): void
  openMacAccessibilitySettings(): Promise<void>
  requestMacAccessibilityPermission(): boolean
}

export interface TextExpansion {
  syncTextExpansion(): void
  isTextExpansionAvailable(): Promise<boolean>
}

/** Pastes that need no shelf: the ten quick-paste keys, the queue, the tray's clips. */
export interface ForegroundPaste {
  /** One paste at a time, in the order of asking; true once the clip was pasted. */
  pasteItemById(id: string, options?: { bumpToFront?: boolean; autoPaste?: boolean }): Promise<boolean>
  performQuickPaste(slot: number): Promise<boolean>
  setQuickPasteVisibleOrder(ids: readonly string[]): void
  getQuickPasteVisibleOrder(): string[]
}

export interface PasteQueue {
  getPasteQueueState(): PasteQueueState
  addToPasteQueue(ids: readonly string[]): void
  removeFromPasteQueue(id: string): void
  clearPasteQueue(): void
  setPasteQueue(ids: readonly string[]): void
  performPasteQueueNext(): Promise<PasteQueueState>
  performPasteQueueUndo(): PasteQueueState
}

/** What the shelf's paste and copy requests do. */
export interface PasteHandlers {
  handleClipboardPaste(id: string): Promise<ClipboardItem | null>
  handleClipboardCopy(id: string): Promise<ClipboardItem | null>
  handleClipboardPastePlain(id: string): Promise<ClipboardItem | null>
  handleClipboardCopyPlain(id: string): Promise<ClipboardItem | null>
  handleClipboardPasteMany(
    ids: readonly string[],
    separator: string | undefined,
    paste: boolean,
  ): Promise<IpcResult<{ text: string; count: number }>>
  /** Puts a text that is no clip on the clipboard and, where asked, pastes it as the shelf's other pastes. */
  handleTextPaste(text: string, paste: boolean): Promise<void>
}
