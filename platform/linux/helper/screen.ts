import Gdk from 'gi://Gdk?version=3.0'
import GdkX11 from 'gi://GdkX11?version=3.0'
import GLib from 'gi://GLib?version=2.0'
import GObject from 'gi://GObject?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import type { Bounds, Display, ScreenLook } from '../../screen.ts'
import { callBus, hearBus, START_MS } from './bus.ts'
import { core } from './core.ts'
import { pointerState } from './pointer.ts'

const display = () => Gdk.Display.get_default()!
/** Whether our windows are Wayland's own; through its X server they are not. */
export const isWayland = () => GObject.type_name_from_instance(display() as never) === 'GdkWaylandDisplay'

/** How many of GTK's units one point of a page has: the web view enlarges pages with the system's font size. */
function pointSize(): number {
  const resolution = Gdk.Screen.get_default()!.get_resolution()
  return resolution > 0 ? resolution / 96 : 1
}

/** A length in GTK's units, of one that pages and the core count. */
export const fromPoints = (length: number) => Math.round(length * pointSize())
const toPoints = (length: number) => Math.round(length / pointSize())

export const boundsInPoints = ({ x, y, width, height }: Bounds): Bounds => ({
  x: toPoints(x),
  y: toPoints(y),
  width: toPoints(width),
  height: toPoints(height),
})

export function look(): ScreenLook {
  const { x, y } = pointerState()
  const displays = Array.from({ length: display().get_n_monitors() }, (_, index): Display => {
    const monitor = display().get_monitor(index)!
    const bounds = boundsInPoints(monitor.get_geometry())
    return { id: index + 1, bounds, workArea: boundsInPoints(monitor.get_workarea()) }
  })
  const first = display().get_primary_monitor()
  const primary = displays.find((_, index) => display().get_monitor(index) === first) ?? displays[0]!
  const reducesMotion = !Gtk.Settings.get_default()!.gtk_enable_animations
  return { pointer: { x: toPoints(x), y: toPoints(y) }, displays, primary, reducesMotion }
}

let clock: Gdk.Window | undefined

/** Of an X server its time: window managers let only the newest wish for the focus through. */
export function serverTime(): number {
  if (isWayland()) return Gdk.CURRENT_TIME
  if (!clock) {
    const widget = new Gtk.Invisible()
    // Without this event the time never arrives.
    widget.add_events(Gdk.EventMask.PROPERTY_CHANGE_MASK)
    widget.realize()
    clock = widget.get_window()!
  }
  return GdkX11.x11_get_server_time(clock)
}

const APPEARANCE = 'org.freedesktop.appearance'
const PORTAL_SETTINGS = 'org.freedesktop.portal.Settings'
const PORTAL = ['org.freedesktop.portal.Desktop', '/org/freedesktop/portal/desktop', PORTAL_SETTINGS] as const
const PREFERS_DARK = 1

/** The start waits this long for the portals: after log-in they may be coming up themselves. */
const SCHEME_MS = 1000

/** What the desktop told last. */
let toldDark: boolean | undefined

function tellScheme(scheme: unknown): void {
  toldDark = scheme === PREFERS_DARK
  core.tell('screen.system-dark', toldDark)
}

/** Asks for the colour scheme that the user chose for the whole desktop; an answer that comes late is told as well. */
export async function askScheme(): Promise<void> {
  const which = new GLib.Variant('(ss)', [APPEARANCE, 'color-scheme'])
  const answer = callBus(PORTAL, 'Read', which, START_MS).then(([scheme]) => tellScheme(scheme))
  await Promise.race([answer, new Promise((end) => setTimeout(end, SCHEME_MS))]).catch(() => {})
}

/** Where nobody tells, the theme's name does. */
export const systemPrefersDark = () =>
  toldDark ?? Gtk.Settings.get_default()!.gtk_theme_name?.toLowerCase().endsWith('-dark') ?? false

export function watchScreen(): void {
  const screen = Gdk.Screen.get_default()!
  for (const signal of ['monitors-changed', 'size-changed'] as const)
    screen.connect(signal, () => core.tell('screen.displays-changed'))

  hearBus('system', 'org.freedesktop.login1.Manager', 'PrepareForSleep', ([asleep]) => {
    if (asleep === false) core.tell('screen.resume')
  })
  hearBus('system', 'org.freedesktop.login1.Session', 'Lock', () => core.tell('screen.lock'))
  hearBus('system', 'org.freedesktop.login1.Session', 'Unlock', () => core.tell('screen.unlock'))
  for (const saver of ['org.freedesktop.ScreenSaver', 'org.gnome.ScreenSaver'])
    hearBus('session', saver, 'ActiveChanged', ([active]) => {
      core.tell(active ? 'screen.lock' : 'screen.unlock')
    })
  hearBus('session', PORTAL_SETTINGS, 'SettingChanged', ([space, key, scheme]) => {
    if (space === APPEARANCE && key === 'color-scheme') tellScheme(scheme)
  })
}
