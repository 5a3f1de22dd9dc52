import Gdk from 'gi://Gdk?version=3.0'
import GdkX11, { type X11Window } from 'gi://GdkX11?version=3.0'
import type Gtk from 'gi://Gtk?version=3.0'
import { ask } from './ask-tool.ts'
import { isWaylandSession } from './portal.ts'
import { isWayland } from './screen.ts'

const ON_EVERY_WORKSPACE = 0xffffffff
/** They stand at the edges, or below everything. */
const FURNITURE = [Gdk.WindowTypeHint.DOCK, Gdk.WindowTypeHint.DESKTOP]

const isMinimised = (window: Gdk.Window) => (window.get_state() & Gdk.WindowState.ICONIFIED) !== 0

export const numberOf = (window: Gdk.Window) => String(GdkX11.X11Window.prototype.get_xid.call(window))

/** Neither minimised nor on another workspace. GDK knows that of our own windows alone, and GJS reads no property. */
const isShown = async (window: Gdk.Window) =>
  (await ask('xprop', '-id', numberOf(window), 'WM_STATE')).includes('window state: Normal')

/**
 * Whether a native Wayland window is in front, which no X11 program can see: GNOME names none then, or one of a single
 * point.
 */
export const isNative = (active: Gdk.Window | null) => isWaylandSession && (!active || active.get_width() === 1)

/** Some window managers would lead the user to the workspace where a window was left. */
export function bringToWorkspace(frame: Gtk.Window): void {
  if (!isWayland()) (frame.get_window() as X11Window | null)?.move_to_current_desktop()
}

/** Whether the user would have to look for a window of ours. One with the focus has been found. */
export async function isCovered(frame: Gtk.Window, isAboveAll: boolean): Promise<boolean> {
  const own = frame.get_window() as X11Window | null
  const screen = frame.get_screen() as Gdk.Screen & { get_current_desktop(): number }
  const active = screen.get_active_window()
  if (!own || own === active) return false
  if (isMinimised(own) || ![ON_EVERY_WORKSPACE, screen.get_current_desktop()].includes(own.get_desktop())) return true
  // Where those windows stand, nobody tells.
  if (isNative(active)) return !isAboveAll

  const extent = own.get_frame_extents()
  const stack = screen.get_window_stack() ?? []
  // Windows may go while they are asked.
  Gdk.error_trap_push()
  const above = stack
    .slice(stack.indexOf(own) + 1)
    .filter((other) => !FURNITURE.includes(other.get_type_hint()) && other.get_frame_extents().intersect(extent)[0])
  Gdk.error_trap_pop_ignored()
  return (await Promise.all(above.map(isShown))).includes(true)
}
