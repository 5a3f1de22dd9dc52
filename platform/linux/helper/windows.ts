import cairo from 'cairo'
import Atk from 'gi://Atk?version=1.0'
import Gdk from 'gi://Gdk?version=3.0'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import WebKit2, { type WebView } from 'gi://WebKit2?version=4.1'
import { type Accelerator, parseAccelerator } from '../../accelerators.ts'
import type { Bounds } from '../../screen.ts'
import type { DesktopWindowKind, WindowOptions } from '../../windows.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { core } from './core.ts'
import { bringToWorkspace, isCovered, isNative } from './covered.ts'
import { keepEarlyKeys } from './early-keys.ts'
import { giveKeysInTurn } from './input-method.ts'
import { hasKeyboard, returnKeyboard } from './keyboard-return.ts'
import { matches } from './keys.ts'
import { hasLayers, Layer } from './layers.ts'
import { setRules } from './page-context.ts'
import { Page } from './page.ts'
import { pointerState } from './pointer.ts'
import { isWaylandSession } from './portal.ts'
import { boundsInPoints, fromPoints, look, serverTime } from './screen.ts'
import { ignoreStuck } from './stuck-key.ts'
import { keepTypedAhead } from './typed-ahead.ts'

const FRAME_MS = 16
/** Window managers tell which window is active a moment after the focus has gone there. */
const FOCUS_SETTLES_MS = 50
/** Popups are made here, while the core counts its own windows up from 1. */
let lastPopupId = 1_000_000
const POPUP = { width: 480, height: 720 }
/** Points that the window manager's title bar takes, at least. */
const TITLE_BAR = 36

export function colour(text: string): Gdk.RGBA {
  const [red = 0, green = 0, blue = 0, alpha = 255] = (text.match(/[0-9a-f]{2}/gi) ?? []).map((part) =>
    parseInt(part, 16),
  )
  const rgba = new Gdk.RGBA()
  Object.assign(rgba, { red: red / 255, green: green / 255, blue: blue / 255, alpha: alpha / 255 })
  return rgba
}

class HelperWindow {
  readonly frame = new Gtk.Window({ type: Gtk.WindowType.TOPLEVEL })
  readonly page: Page
  readonly #layer: Layer | undefined
  readonly #keepEarlyKeys: () => Promise<void>
  readonly #keys = new Map<string, Accelerator>()
  #bounds: Bounds = { x: 0, y: 0, width: 0, height: 0 }
  #focusedBefore: Gdk.Window | null = null
  #following = false
  #loaded = false
  /** Kept until the next one: readers ask for its text after they were told of it. */
  #notice: Gtk.Label | undefined

  constructor(
    readonly id: number,
    readonly kind: DesktopWindowKind,
    opener?: Page,
  ) {
    const tell = core.tell.bind(core)
    this.page =
      opener ??
      new Page({
        loading: (loading) => {
          tell('window.loading', id, loading)
          if (!loading && !this.#loaded) tell('window.ready-to-show', id)
          this.#loaded ||= !loading
        },
        gone: (gone) => tell('window.page-gone', id, gone),
        linkRefused: (url) => tell('window.link-refused', id, url),
        popup: openPopup,
      })
    if (kind === 'overlay' && hasLayers()) this.#layer = new Layer(this.frame, this.page.view)
    else this.frame.add(this.page.view)
    this.page.view.show()
    ignoreStuck(this.frame)
    this.#keepEarlyKeys = keepEarlyKeys(this.frame, this.page)
    this.frame.connect('key-press-event', (_frame, event) => this.#pressed(event as unknown as Gdk.Event))
    // Wayland tells no program where its windows are.
    if (!this.#layer) this.frame.connect('configure-event', () => this.#tellBounds())
    this.frame.connect('notify::is-active', () => this.#leftByFocus())
    this.frame.connect('destroy', () => {
      windows.delete(id)
      tell('window.closed', id)
    })
  }

  #pressed(event: Gdk.Event): boolean {
    for (const [accelerator, combination] of this.#keys) {
      if (!matches(event, combination)) continue
      core.tell('window.key', this.id, accelerator)
      return true
    }
    return false
  }

  #tellBounds(): boolean {
    const [x, y] = this.frame.get_position()
    const [width, height] = this.frame.get_size()
    const { x: oldX, y: oldY, width: oldWidth, height: oldHeight } = this.#bounds
    if (x !== oldX || y !== oldY || width !== oldWidth || height !== oldHeight) {
      this.#bounds = { x, y, width, height }
      core.tell('window.bounds', this.id, boundsInPoints(this.#bounds))
    }
    return false
  }

  consumeKeys(accelerators: readonly string[]): void {
    for (const text of accelerators) {
      const combination = parseAccelerator(text, false)
      if (combination) this.#keys.set(text, combination)
    }
  }

  place(bounds: Bounds): void {
    this.#following = false
    const [x, y] = [fromPoints(bounds.x), fromPoints(bounds.y)]
    const [width, height] = [fromPoints(bounds.width), fromPoints(bounds.height)]
    if (this.#layer) return this.#layer.place({ x, y, width, height })
    this.frame.resize(width, height)
    this.frame.move(x, y)
    // At once: by itself GTK moves a window first, and GNOME moves none to where it has no room yet. GTK also forgets where
    // the window manager last put a hidden window, and may not move it before it is shown.
    this.frame.get_window()?.move_resize(x, y, width, height)
  }

  /** Remembers where the user works, for when this window gives the focus back. Returns the window it saw in front. */
  #rememberFocused(): Gdk.Window | null {
    const active = Gdk.Screen.get_default()!.get_active_window()
    if (isNative(active)) this.#focusedBefore = null
    if (!active || isNative(active) || active === this.frame.get_window()) return active
    // A dialog of this window is gone before the window is.
    const own = Gtk.Window.list_toplevels().find((one) => one.get_window() === active) as Gtk.Window | undefined
    if (own?.get_transient_for() !== this.frame) this.#focusedBefore = active
    return active
  }

  /** The user goes to another program while this window stays. */
  #leftByFocus(): void {
    if (this.#layer || this.frame.is_active) return
    // A busy machine brings the news late: the user may be back here before the next look.
    this.#rememberFocused()
    GLib.timeout_add(GLib.PRIORITY_DEFAULT, FOCUS_SETTLES_MS, () => {
      if (!windows.has(this.id) || !this.frame.get_visible()) return GLib.SOURCE_REMOVE
      // In between, window managers name this window, or none. Asked twice, they may name one that was not remembered.
      const active = this.#rememberFocused()
      const isSettled = isNative(active) || (active !== null && active !== this.frame.get_window())
      return isSettled || this.frame.is_active ? GLib.SOURCE_REMOVE : GLib.SOURCE_CONTINUE
    })
  }

  async show(focus: boolean): Promise<void> {
    // Elsewhere the core holds the keyboard for so long.
    if (this.kind === 'overlay' && isWaylandSession && !this.frame.get_visible()) void this.#keepEarlyKeys()
    if (this.#layer) return this.#layer.show()
    this.#rememberFocused()
    this.frame.set_focus_on_map(focus)
    this.frame.show()
    if (focus) this.focus()
  }

  hide(): void {
    if (this.#layer) this.#layer.hide()
    else this.frame.hide()
  }

  focus(): void {
    if (this.#layer) return this.page.view.grab_focus()
    bringToWorkspace(this.frame)
    this.frame.present_with_time(serverTime())
    this.page.view.grab_focus()
  }

  yieldFocus(): void {
    // Most Wayland desktops give it back only when the window is gone, which then cannot slide out.
    const before = this.#focusedBefore
    this.#focusedBefore = null
    if (this.#layer || (isWaylandSession && !before)) {
      returnKeyboard(null)
      return this.hide()
    }
    const active = Gdk.Screen.get_default()!.get_active_window()
    returnKeyboard(active === this.frame.get_window() ? before : null)
  }

  isVisible(): boolean {
    return this.frame.get_window()?.is_viewable() ?? false
  }

  async isCovered(): Promise<boolean> {
    return !this.#layer && isCovered(this.frame, this.frame.get_type_hint() === Gdk.WindowTypeHint.UTILITY)
  }

  /**
   * Above all others it is a utility: window managers neither list nor decorate it, and let it stand outside the screen.
   * Docks would be above all by themselves, but Plasma never gives one the keyboard. A window changes its kind only
   * while it is not there.
   */
  setAlwaysOnTop(on: boolean): void {
    if (this.#layer) return
    if (this.kind === 'overlay') this.#setUtility(on)
    // Said last: GNOME forgets it of a window that goes and comes back at once.
    this.frame.set_keep_above(on)
  }

  #setUtility(on: boolean): void {
    const hint = on ? Gdk.WindowTypeHint.UTILITY : Gdk.WindowTypeHint.NORMAL
    // What other windows can cover has to be found among them.
    this.frame.set_skip_taskbar_hint(on)
    this.frame.set_skip_pager_hint(on)
    if (this.frame.get_type_hint() === hint) return
    const visible = this.frame.get_visible()
    if (visible) this.frame.hide()
    this.frame.set_type_hint(hint)
    if (visible) this.show(true)
  }

  /** Tells screen readers of a notice in this window: the web view keeps to itself what appears in its pages. */
  say(text: string): void {
    // A notice without any state would be taken for one that is gone.
    this.#notice = new Gtk.Label({ label: text })
    const spoken = this.#notice.get_accessible()!
    spoken.set_role(Atk.Role.NOTIFICATION)
    spoken.set_parent(this.frame.get_accessible()!)
    spoken.notify_state_change(Atk.StateType.SHOWING, true)
  }

  /** Follows the pointer until the button is up: window managers move no window without a frame. */
  beginMove(): void {
    if (this.#following || this.#layer) return
    this.#following = true
    const start = pointerState()
    const [x, y] = this.frame.get_position()
    GLib.timeout_add(GLib.PRIORITY_DEFAULT, FRAME_MS, () => {
      if (!this.#following || !windows.has(this.id)) return GLib.SOURCE_REMOVE
      const now = pointerState()
      this.frame.move(x + now.x - start.x, y + now.y - start.y)
      this.#following = (now.mask & Gdk.ModifierType.BUTTON1_MASK) !== 0
      return this.#following
    })
  }
}

const windows = new Map<number, HelperWindow>()

/** The window that a dialog belongs to, while it is there to be seen. */
export function parentFor(id: number | null): Gtk.Window | null {
  const frame = id === null ? undefined : windows.get(id)?.frame
  return frame?.get_visible() ? frame : null
}

export function focusWindow(id: number): void {
  windows.get(id)?.focus()
}

export function viewOf(id: number): WebView | undefined {
  return windows.get(id)?.page.view
}

export function windowOfView(view: WebView | null): number | null {
  for (const [id, window] of windows) if (window.page.view === view) return id
  return null
}

/** GTK's own preference is what pages go by. */
function setDark(dark: boolean): void {
  Gtk.Settings.get_default()!.gtk_application_prefer_dark_theme = dark
  for (const { kind, page } of windows.values()) if (kind === 'overlay') paintOverlay(page)
}

export function closeWindows(): void {
  for (const { frame } of windows.values()) frame.hide()
}

/**
 * Without a compositor nothing is see-through: what the page leaves open then has the panels' colour. A see-through page
 * has to be drawn by the graphics card: drawn plainly, only the piece that changed last would be there.
 */
function paintOverlay(page: Page): void {
  const { view, settings } = page
  const panel = Gtk.Settings.get_default()!.gtk_application_prefer_dark_theme ? '#0c0c0f' : '#f7f7f8'
  const isSeeThrough = view.get_screen().is_composited()
  const { ALWAYS, NEVER } = WebKit2.HardwareAccelerationPolicy
  settings.hardware_acceleration_policy = isSeeThrough ? ALWAYS : NEVER
  view.set_background_color(colour(isSeeThrough ? '#00000000' : panel))
  // By itself the web view gives a dark page a grey of its own.
  page.setStyle(`html { background: ${isSeeThrough ? 'transparent' : `var(--ground, ${panel})`} !important }`)
}

function createOverlay(id: number, { bounds }: WindowOptions['overlay']): void {
  const window = new HelperWindow(id, 'overlay')
  const { frame, page } = window
  frame.set_type_hint(Gdk.WindowTypeHint.UTILITY)
  frame.set_keep_above(true)
  frame.set_decorated(false)
  frame.set_skip_taskbar_hint(true)
  frame.set_skip_pager_hint(true)
  frame.set_title('Vellumate')
  const visual = frame.get_screen().get_rgba_visual()
  if (visual) frame.set_visual(visual)
  frame.set_app_paintable(true)
  paintOverlay(page)
  giveKeysInTurn(page)
  keepTypedAhead(page)
  frame.get_screen().connect('composited-changed', () => windows.has(id) && paintOverlay(page))
  windows.set(id, window)
  window.place(bounds)
  // The page has to have its size and be drawn before the first show.
  frame.realize()
}

function createSettings(id: number, options: WindowOptions['settings']): void {
  const window = new HelperWindow(id, 'settings')
  const { frame, page } = window
  frame.set_title(options.title)
  page.view.connect('notify::title', () => frame.set_title(page.view.title || options.title))
  // Large text leaves a small screen with fewer points than the window would have.
  const room = look().primary.workArea
  const sized = (width: number, height: number) =>
    [fromPoints(Math.min(width, room.width)), fromPoints(Math.min(height, room.height - TITLE_BAR))] as const
  frame.set_default_size(...sized(options.width, options.height))
  page.view.set_size_request(...sized(options.minWidth, options.minHeight))
  frame.set_position(Gtk.WindowPosition.CENTER)
  page.view.set_background_color(colour(options.background))
  windows.set(id, window)
  frame.realize()
}

function openPopup(page: Page): void {
  const id = ++lastPopupId
  const window = new HelperWindow(id, 'popup', page)
  windows.set(id, window)
  window.frame.set_default_size(POPUP.width, POPUP.height)
  page.view.connect('notify::title', () => window.frame.set_title(page.view.title ?? ''))
  page.view.connect('close', () => window.frame.destroy())
  page.view.connect('ready-to-show', () => window.show(true))
  core.tell('window.popup-created', id, 'popup', { x: 0, y: 0, ...POPUP })
}

function find(id: number): HelperWindow {
  const window = windows.get(id)
  if (!window) throw new Error('This window is closed')
  return window
}

export const windowOperations = {
  'screen.setDark': setDark,
  'window.setRules': setRules,
  'window.create': (id, kind, options) =>
    kind === 'overlay'
      ? createOverlay(id, options as WindowOptions['overlay'])
      : createSettings(id, options as WindowOptions['settings']),
  'window.setBounds': (id, bounds) => find(id).place(bounds),
  'window.show': (id, focus) => find(id).show(focus),
  'window.hide': (id) => find(id).hide(),
  'window.focus': (id) => find(id).focus(),
  'window.restore': (id) => find(id).frame.deiconify(),
  'window.close': (id) => find(id).frame.close(),
  'window.destroy': (id) => windows.get(id)?.frame.destroy(),
  'window.yieldFocus': (id) => find(id).yieldFocus(),
  'window.isVisible': (id) => windows.get(id)?.isVisible() ?? false,
  'window.hasKeyboard': (id) => hasKeyboard(find(id).frame),
  'window.isCovered': (id) => windows.get(id)?.isCovered() ?? false,
  'window.setResizable': (id, on) => {
    // A frameless window has nothing to be resized by, and GTK would shrink it to its contents.
    if (find(id).kind !== 'overlay') find(id).frame.set_resizable(on)
  },
  'window.setOpacity': (id, opacity) => find(id).frame.set_opacity(opacity),
  'window.setClickThrough': (id, on) =>
    find(id).frame.input_shape_combine_region(on ? (new cairo.Region() as never) : (null as never)),
  'window.setAlwaysOnTop': (id, on) => find(id).setAlwaysOnTop(on),
  'window.setOnAllWorkspaces': (id, on) => (on ? find(id).frame.stick() : find(id).frame.unstick()),
  'window.setBackground': (id, text) => find(id).page.view.set_background_color(colour(text)),
  'window.consumeKeys': (id, accelerators) => find(id).consumeKeys(accelerators),
  'window.setPageScript': (id, source) => find(id).page.setScript(source),
  'window.load': (id, url) => find(id).page.load(url),
  'window.evaluate': (id, script) => find(id).page.evaluate(script),
  'window.capturePage': (id) => find(id).page.capture(),
  'window.beginMove': (id) => find(id).beginMove(),
  'window.say': (id, text) => find(id).say(text),
} satisfies Served<HelperOperations>
