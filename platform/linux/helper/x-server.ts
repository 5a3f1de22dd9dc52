import Gdk from 'gi://Gdk?version=3.0'
import GLib from 'gi://GLib?version=2.0'

/** GTK ends in a crash when a keyboard comes or goes at a server that is not its first display, unless it ignores that. */
const IGNORE_DEVICES = 'GDK_CORE_DEVICE_EVENTS'

let screen: Gdk.Screen | undefined

/** The desktop's X server, for what programs cannot have from Wayland; undefined where there is none. */
export function xServer(): Gdk.Screen | undefined {
  const name = GLib.getenv('DISPLAY')
  if (screen || !name) return screen
  GLib.setenv(IGNORE_DEVICES, '1', true)
  screen = Gdk.DisplayManager.get().open_display(name)?.get_default_screen()
  GLib.unsetenv(IGNORE_DEVICES)
  return screen
}
