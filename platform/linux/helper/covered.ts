import Gdk from 'gi://Gdk?version=3.0'
import type { X11Window } from 'gi://GdkX11?version=3.0'
import type Gtk from 'gi://Gtk?version=3.0'
import { isWaylandSession } from './portal.ts'
import { isWayland } from './screen.ts'

const ON_EVERY_WORKSPACE = 0xffffffff
/** What window managers write down of a window that is there: neither minimised nor on another workspace. */
const IS_SHOWN = 1
/** They stand at the edges, or below everything. */
const FURNITURE = [Gdk.WindowTypeHint.DOCK, Gdk.WindowTypeHint.DESKTOP]

function isShown(window: Gdk.Window): boolean {
  const state = Gdk.atom_intern('WM_STATE', false)
  const [isThere, , , bytes] = Gdk.property_get(window, state, state, 0, 1, 0)
  return isThere && bytes[0] === IS_SHOWN
}

/** While a native Wayland window is in front, GNOME names one of a single point that nobody sees. */
export const isStandIn = (window: Gdk.Window) => isWaylandSession && window.get_width() === 1

/** Some window managers would lead the user to the workspace where a window was left. */
export function bringToWorkspace(frame: Gtk.Window): void {
  if (!isWayland()) (frame.get_window() as X11Window | null)?.move_to_current_desktop()
}

/** Whether the user would have to look for a window of ours. One with the focus has been found. */
export function isCovered(frame: Gtk.Window, isAboveAll: boolean): boolean {
  const own = frame.get_window() as X11Window | null
  const screen = frame.get_screen() as Gdk.Screen & { get_current_desktop(): number }
  const active = screen.get_active_window()
  if (!own || own === active) return false
  if (!isShown(own) || ![ON_EVERY_WORKSPACE, screen.get_current_desktop()].includes(own.get_desktop())) return true
  // Where those windows stand, nobody tells.
  if (active && isStandIn(active)) return !isAboveAll

  const extent = own.get_frame_extents()
  const stack = screen.get_window_stack() ?? []
  // Windows may go while they are asked.
  Gdk.error_trap_push()
  const covers = (other: Gdk.Window) =>
    !FURNITURE.includes(other.get_type_hint()) && isShown(other) && other.get_frame_extents().intersect(extent)[0]
  const answer = stack.slice(stack.indexOf(own) + 1).some(covers)
  Gdk.error_trap_pop_ignored()
  return answer
}
