import Gdk from 'gi://Gdk?version=3.0'
import Gtk from 'gi://Gtk?version=3.0'
import { hasLayers, isLayer } from './layers.ts'
import { pointAt } from './pointer.ts'
import { Speck } from './speck.ts'

let speck: Speck | undefined

const ownLayer = () =>
  (Gtk.Window.list_toplevels() as Gtk.Window[]).find((frame) => isLayer(frame) && frame.get_mapped())

/**
 * Finds out on which display the user works. Wayland shows programs the pointer only above their own windows, but lays
 * each new one over that display.
 */
export async function findWorkplace(): Promise<void> {
  const display = Gdk.Display.get_default()!
  if (!hasLayers() || display.get_n_monitors() < 2) return pointAt(undefined)
  const own = ownLayer()
  if (!own) await (speck ??= new Speck(false)).show()
  const window = (own ?? speck!.frame).get_window()
  pointAt(window ? display.get_monitor_at_window(window).get_geometry() : undefined)
  speck?.frame.hide()
}
