import type { MessageBox, OpenFile, PickFolder, SaveFile } from '../dialogs.ts'
import type { HookedKey, PasteAnswer, PasteKeys } from '../keyboard.ts'
import type { SchemeRequest } from '../media.ts'
import type { ActiveWindow, Bounds, Point, ScreenLook } from '../screen.ts'
import type { DesktopWindowKind, PageGone, PageRules, WindowOptions } from '../windows.ts'

/** The helper's exit code when there is nothing to show windows on. */
export const NO_DISPLAY = 3
/** What the helper's process is called once it has let go of shortcuts and windows: it may yet keep the clipboard. */
export const LETS_GO = 'vellumate-ends'

/** A menu as it travels: entries that can be picked carry a number. */
export interface WireMenuEntry {
  /** Missing for a separator. */
  label?: string
  enabled?: boolean
  accelerator?: string
  id?: number
  submenu?: WireMenuEntry[]
}

/** A key combination in the X server's numbers; some keyboards have a key twice. */
export interface KeyCombination {
  codes: readonly number[]
  modifiers: number
}

/** A key and the modifiers that were held with it, in the X server's numbers. */
export interface PressedKey {
  keycode: number
  buttons: number
}

export interface HelperStart {
  /** Where pages keep what they store, and what they load twice. */
  pageStorage: string
  pageCache: string
  schemes: string[]
  /** PNG; what task bars and window lists show. */
  windowIcon: string
}

export interface HelperFacts {
  versions: Record<string, string>
  look: ScreenLook
  systemDark: boolean
  noticesSupported: boolean
}

/** What the helper does for the core. */
export interface HelperOperations {
  start(start: HelperStart): HelperFacts

  'window.setRules'(rules: PageRules): void
  'window.create'<Kind extends keyof WindowOptions>(id: number, kind: Kind, options: WindowOptions[Kind]): void
  'window.setBounds'(id: number, bounds: Bounds): void
  'window.show'(id: number, focus: boolean): void
  'window.hide'(id: number): void
  'window.focus'(id: number): void
  'window.restore'(id: number): void
  'window.close'(id: number): void
  'window.destroy'(id: number): void
  'window.yieldFocus'(id: number): void
  'window.isVisible'(id: number): boolean
  'window.hasKeyboard'(id: number): boolean
  'window.isCovered'(id: number): boolean
  'window.setResizable'(id: number, on: boolean): void
  'window.setOpacity'(id: number, opacity: number): void
  'window.setClickThrough'(id: number, on: boolean): void
  'window.setAlwaysOnTop'(id: number, on: boolean): void
  'window.setOnAllWorkspaces'(id: number, on: boolean): void
  'window.setBackground'(id: number, colour: string): void
  'window.consumeKeys'(id: number, accelerators: readonly string[]): void
  'window.setPageScript'(id: number, source: string): void
  'window.load'(id: number, url: string): void
  /** Answers JSON, or nothing for what JSON cannot say. */
  'window.evaluate'(id: number, script: string): string | null
  'window.capturePage'(id: number): Uint8Array
  'window.beginMove'(id: number): void
  'window.say'(id: number, text: string): void

  'screen.look'(): ScreenLook
  'screen.setDark'(dark: boolean): void
  'screen.activeWindow'(): ActiveWindow | null

  'clipboard.readAhead'(): void
  /** The first state after that one which is still known, with all that was read of it; else the present one. */
  'clipboard.snapshot'(after?: number): {
    serial: number
    formats: string[]
    isWhole: boolean
    isFromManager: boolean
    contents?: [format: string, bytes: Uint8Array][]
  }
  /** In the order asked for; null when the clipboard has changed since. */
  'clipboard.load'(serial: number, formats: readonly string[]): Uint8Array[] | null
  'clipboard.write'(flavours: readonly [format: string, bytes: Uint8Array][]): number
  'clipboard.select'(): boolean
  /** How often programs have fetched what we offer. */
  'clipboard.fetches'(): number
  /** Answers once it was fetched more often than that, or after a second. */
  'clipboard.fetchedAgain'(before: number): void

  'shortcuts.register'(accelerator: string, purpose: string): boolean
  'shortcuts.settle'(mayAsk: boolean): void
  'shortcuts.areLent'(): boolean
  'shortcuts.unregister'(accelerators: readonly string[]): void
  'shortcuts.isRegistered'(accelerators: readonly string[]): boolean[]

  'keyboard.startHook'(): boolean
  /** Where combinations are on this keyboard, in the X server's numbers; null for what it has not. */
  'keyboard.find'(accelerators: readonly string[]): (KeyCombination | null)[]
  'keyboard.modifiersHeld'(): boolean
  'keyboard.hasReturned'(): boolean
  /** What was typed in our window behind the key that chose a clip there. */
  'keyboard.takeTypedAhead'(): PressedKey[]
  'keyboard.pressPaste'(keys: PasteKeys): PasteAnswer
  /** Told every few seconds, with a window of the connection that the keyboard is held by; null once there is none. */
  'keyboard.coreIsAlive'(window: number | null): void

  'menus.hasTray'(): boolean
  'menus.showTray'(icon: string, tooltip: string): void
  'menus.setTrayMenu'(entries: readonly WireMenuEntry[]): void
  'menus.destroyTray'(): void
  'menus.popup'(entries: readonly WireMenuEntry[], window: number | null, place: Point | null): void

  'dialogs.message'(box: MessageBox, window: number | null): number
  'dialogs.save'(dialog: SaveFile, window: number | null): string | null
  'dialogs.open'(dialog: OpenFile, window: number | null): string | null
  'dialogs.folder'(dialog: PickFolder, window: number | null): string | null
  'dialogs.notify'(id: number, title: string, body: string): void
  'dialogs.openExternal'(url: string): void
  'dialogs.openPath'(path: string): void
  'dialogs.reveal'(path: string): void

  'drag.start'(window: number, paths: readonly string[], icon: Uint8Array | null): void

  /** The user's sealing key, made on the first call ever, or why there is none; asks the user only with `ask`. */
  'secrets.key'(ask: boolean): Uint8Array | 'locked' | 'missing'
}

export interface WireSchemeAnswer {
  status: number
  headers: Record<string, string>
  bytes?: Uint8Array
  file?: string
}

/** What the core hears from the helper, and does for it. */
export interface CoreOperations {
  'window.popup-created'(id: number, kind: DesktopWindowKind, bounds: Bounds): void
  'window.bounds'(id: number, bounds: Bounds): void
  'window.loading'(id: number, loading: boolean): void
  'window.ready-to-show'(id: number): void
  'window.closed'(id: number): void
  'window.page-gone'(id: number, gone: PageGone): void
  'window.key'(id: number, accelerator: string): void
  'window.link-refused'(id: number, url: string): void

  'screen.displays-changed'(): void
  'screen.resume'(): void
  'screen.lock'(): void
  'screen.unlock'(): void
  'screen.system-dark'(dark: boolean): void

  'clipboard.changed'(serial: number): void
  'shortcuts.pressed'(accelerator: string, time: number, look: ScreenLook): void
  'keyboard.keydown'(key: HookedKey): void
  'keyboard.mousedown'(): void
  'menus.picked'(id: number): void
  'dialogs.notice-clicked'(id: number): void
  'dialogs.notice-closed'(id: number): void
  'dialogs.notices-supported'(supported: boolean): void
  'drag.ended'(window: number): void

  'media.request'(request: SchemeRequest): WireSchemeAnswer
  'media.download'(name: string, window: number | null): string | null
}
