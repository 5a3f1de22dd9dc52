import Gdk from 'gi://Gdk?version=3.0'
import GdkX11 from 'gi://GdkX11?version=3.0'
import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import type { Bounds, Display, ScreenLook } from '../../screen.ts'
import { core } from './core.ts'

const display = () => Gdk.Display.get_default()!
const rectangle = ({ x, y, width, height }: Gdk.Rectangle): Bounds => ({ x, y, width, height })

/** Where the pointer is, with a mask of the buttons and modifiers held. */
export function pointerState(): { x: number; y: number; mask: number } {
  const root = Gdk.get_default_root_window()
  const pointer = display().get_default_seat()!.get_pointer()!
  const [, x, y, mask] = root.get_device_position(pointer)
  return { x, y, mask: mask ?? 0 }
}

export function look(): ScreenLook {
  const { x, y } = pointerState()
  const displays = Array.from({ length: display().get_n_monitors() }, (_, index): Display => {
    const monitor = display().get_monitor(index)!
    return { id: index + 1, bounds: rectangle(monitor.get_geometry()), workArea: rectangle(monitor.get_workarea()) }
  })
  const first = display().get_primary_monitor()
  const primary = displays.find((_, index) => display().get_monitor(index) === first) ?? displays[0]!
  return { pointer: { x, y }, displays, primary }
}

let clock: Gdk.Window | undefined

/** The X server's time: window managers let only the newest wish for the focus through. */
export function serverTime(): number {
  if (!clock) {
    const widget = new Gtk.Invisible()
    // Without this event the time never arrives.
    widget.add_events(Gdk.EventMask.PROPERTY_CHANGE_MASK)
    widget.realize()
    clock = widget.get_window()!
  }
  return GdkX11.x11_get_server_time(clock)
}

function hear(bus: Gio.BusType, from: string, member: string, heard: (value: unknown) => void, path?: string): void {
  Gio.bus_get(bus, null, (_source, result) => {
    try {
      const [sender, name] = from.split(' ') as [string, string]
      Gio.bus_get_finish(result).signal_subscribe(
        sender,
        name,
        member,
        path ?? null,
        null,
        Gio.DBusSignalFlags.NONE,
        (_bus, _sender, _path, _interface, _member, args) => heard(args.deepUnpack()),
      )
    } catch {
      // No such bus, as in a container: nothing to hear.
    }
  })
}

const PORTAL = ['org.freedesktop.portal.Desktop', '/org/freedesktop/portal/desktop'] as const
const APPEARANCE = 'org.freedesktop.appearance'
const PREFERS_DARK = 1

/** The colour scheme that the user chose for the whole desktop, in portal terms; false where nobody tells. */
export async function systemPrefersDark(): Promise<boolean> {
  try {
    const bus = await Gio.bus_get(Gio.BusType.SESSION, null)
    const answer = await bus.call(
      ...PORTAL,
      'org.freedesktop.portal.Settings',
      'Read',
      new GLib.Variant('(ss)', [APPEARANCE, 'color-scheme']),
      null,
      Gio.DBusCallFlags.NONE,
      1000,
      null,
    )
    const [scheme] = answer.recursiveUnpack() as unknown as [unknown]
    return scheme === PREFERS_DARK
  } catch {
    return Gtk.Settings.get_default()!.gtk_theme_name?.toLowerCase().endsWith('-dark') ?? false
  }
}

/** GTK's own preference is what pages go by. */
export function setDark(dark: boolean): void {
  Gtk.Settings.get_default()!.gtk_application_prefer_dark_theme = dark
}

export function watchScreen(): void {
  const screen = Gdk.Screen.get_default()!
  for (const signal of ['monitors-changed', 'size-changed'] as const)
    screen.connect(signal, () => core.tell('screen.displays-changed'))

  const { SYSTEM, SESSION } = Gio.BusType
  const login = 'org.freedesktop.login1'
  hear(SYSTEM, `${login} ${login}.Manager`, 'PrepareForSleep', (args) => {
    if ((args as [boolean])[0] === false) core.tell('screen.resume')
  })
  hear(SYSTEM, `${login} ${login}.Session`, 'Unlock', () => core.tell('screen.unlock'))
  for (const saver of ['org.freedesktop.ScreenSaver', 'org.gnome.ScreenSaver'])
    hear(SESSION, `${saver} ${saver}`, 'ActiveChanged', (args) => {
      if ((args as [boolean])[0] === false) core.tell('screen.unlock')
    })
  hear(SESSION, `${PORTAL[0]} org.freedesktop.portal.Settings`, 'SettingChanged', (args) => {
    const [space, key] = args as [string, string]
    if (space !== APPEARANCE || key !== 'color-scheme') return
    void systemPrefersDark().then((dark) => core.tell('screen.system-dark', dark))
  })
}
