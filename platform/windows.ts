import type { EventSource } from './events.ts'
import type { Bounds } from './screen.ts'

/** "popup" windows are opened by pages for signing in, never by `create`. */
export type DesktopWindowKind = 'overlay' | 'settings' | 'popup'
export type Material = 'vibrancy' | 'mica' | 'none'
export type OnTopLevel = 'pop-up-menu' | 'screen-saver'

export interface WindowOptions {
  /** Frameless, transparent, without shadow or task-bar entry, never throttled, and hidden at first. */
  overlay: { bounds: Bounds }
  /** A common window with a frame, hidden at first and centred by the system. Cannot go full screen. */
  settings: {
    width: number
    height: number
    minWidth: number
    minHeight: number
    /** Until the page has a title of its own. */
    title: string
    /** "#rrggbb", or "#rrggbbaa" with the opacity last. */
    background: string
    material: Material
    /** macOS with vibrancy: where the window's buttons stand. */
    buttonsAt?: { x: number; y: number }
  }
}

export interface PageGone {
  reason: 'clean-exit' | 'crashed' | 'oom'
  exitCode: number
}

export interface WindowEvents {
  /** The first page can be shown without a flash of nothing. */
  'ready-to-show': []
  /** A page has finished loading. */
  'page-loaded': []
  closed: []
  /** The process behind the page has ended; the window shows nothing any more. */
  'page-gone': [gone: PageGone]
  /** The script set with `setPageScript` failed. */
  'bridge-error': [error: { path: string; message: string }]
  /** One of the keys of `consumeKeys` was pressed; the page did not see it. */
  key: [accelerator: string]
  /** The page asked for a new window that the page rules don't allow, such as a link to the web. */
  'link-refused': [url: string]
}

/**
 * One window. Calls take effect in the order they are made and none needs awaiting: a failure that nobody awaits is
 * logged. On a destroyed window they do nothing, and questions to its page are refused.
 */
export interface DesktopWindow extends EventSource<WindowEvents> {
  readonly id: number
  readonly kind: DesktopWindowKind
  readonly material: Material
  readonly bounds: Bounds
  readonly isDestroyed: boolean
  readonly isCrashed: boolean
  readonly isLoading: boolean

  /** Whole points, no animation; also places outside the work area. Of several calls waiting, only the newest counts. */
  setBounds(bounds: Bounds): Promise<void>
  show(): Promise<void>
  showInactive(): Promise<void>
  hide(): Promise<void>
  focus(): Promise<void>
  moveToFront(): Promise<void>
  /** Ends being minimised. */
  restore(): Promise<void>
  /** As the user closes it; `closed` follows. */
  close(): Promise<void>
  destroy(): Promise<void>
  /** Gives the focus back to the window that had it before the last show; nothing when this one has lost it already. */
  yieldFocus(): Promise<void>
  /** Asks the system, not a memory of our own calls. */
  isVisible(): Promise<boolean>
  /** Whether keys go to this window; waits a moment for that. */
  hasKeyboard(): Promise<boolean>
  /** Whether a shown window without the focus lies under others, is minimised or stands on another workspace. */
  isCovered(): Promise<boolean>

  setResizable(on: boolean): Promise<void>
  setOpacity(opacity: number): Promise<void>
  /** Clicks go to what lies below; with `forwardMoves` the page still sees the pointer move. */
  setClickThrough(on: boolean, forwardMoves?: boolean): Promise<void>
  setAlwaysOnTop(on: boolean, level?: OnTopLevel): Promise<void>
  /** Full-screen ones too. */
  setOnAllWorkspaces(on: boolean): Promise<void>
  setBackground(colour: string): Promise<void>

  /** Keys that this window's page shall never see, in the grammar of global shortcuts; told as `key`. Adds to earlier ones. */
  consumeKeys(accelerators: readonly string[]): Promise<void>
  /** A script for the top frame of the page's own origin, run before the page's own; set before loading. */
  setPageScript(source: string): Promise<void>
  loadUrl(url: string): Promise<void>
  loadFile(path: string, fragment?: string): Promise<void>
  /** The value of an expression in the page, through JSON. */
  evaluate(script: string, userGesture?: boolean): Promise<unknown>
  /** The page as PNG. */
  capturePage(): Promise<Uint8Array>
  /** The user pressed on a part of the page that moves the window: it follows the pointer until the button is up. */
  beginMove(): Promise<void>
  /** Has a message of the page read out, if a screen reader runs. */
  say(text: string): Promise<void>
}

export type PagePermission = 'clipboard-read' | 'clipboard-sanitized-write' | 'notifications' | 'media'

/** What holds for every page; the web view wants its answers at once, so they are declared beforehand. */
export interface PageRules {
  /** Pages may open exactly these hosts over https in a window of their own, for signing in. */
  popupHosts: readonly string[]
  /** What a page is granted when it asks; everything else is refused. */
  permissions: readonly PagePermission[]
}

export interface Windows extends EventSource<{ 'window-created': [window: DesktopWindow] }> {
  /** Every window that is not destroyed. */
  readonly all: readonly DesktopWindow[]
  /** Told of by `window-created` before this returns. */
  create<Kind extends keyof WindowOptions>(kind: Kind, options: WindowOptions[Kind]): DesktopWindow
  /** To be called before the first window. Until then nothing is allowed. */
  setPageRules(rules: PageRules): void
}
