import AppIndicator from 'gi://AyatanaAppIndicator3?version=0.1'
import Gtk from 'gi://Gtk?version=3.0'
import { parseAccelerator } from '../../accelerators.ts'
import type { HelperOperations, WireMenuEntry } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { core } from './core.ts'
import { menuKey } from './keys.ts'
import { serverTime } from './screen.ts'
import { parentFor } from './windows.ts'

function buildMenu(entries: readonly WireMenuEntry[]): Gtk.Menu {
  const menu = new Gtk.Menu()
  for (const entry of entries) menu.append(buildEntry(entry))
  menu.show_all()
  return menu
}

function buildEntry({ label, enabled = true, accelerator, id, submenu }: WireMenuEntry): Gtk.MenuItem {
  if (label === undefined) return new Gtk.SeparatorMenuItem()
  const item = Gtk.MenuItem.new_with_label(label)
  item.set_sensitive(enabled)
  if (submenu) item.set_submenu(buildMenu(submenu))
  if (id !== undefined) item.connect('activate', () => core.tell('menus.picked', id))
  const combination = accelerator && parseAccelerator(accelerator, false)
  const text = item.get_child()
  if (combination && text instanceof Gtk.AccelLabel) text.set_accel(...menuKey(combination))
  return item
}

let tray: ReturnType<typeof AppIndicator.Indicator.new> | undefined
/** The menu that is up; kept here, or it would be collected while it is shown. */
let shown: Gtk.Menu | undefined

function createTray(iconPath: string): void {
  const { Indicator, IndicatorCategory, IndicatorStatus } = AppIndicator
  // One process can show an icon of a name only once, so a later one takes over the first.
  tray ??= Indicator.new('vellumate', iconPath, IndicatorCategory.APPLICATION_STATUS)
  tray.set_title('Vellumate')
  // Without a menu no icon is shown.
  tray.set_menu(buildMenu([]))
  tray.set_status(IndicatorStatus.ACTIVE)
}

function popup(entries: readonly WireMenuEntry[], window: number | null): Promise<void> {
  shown?.destroy()
  const menu = buildMenu(entries)
  shown = menu
  const frame = parentFor(window)
  if (frame) menu.attach_to_widget(frame, null)
  return new Promise((resolve) => {
    menu.connect('map', () => resolve())
    // The newer calls want the event of the mouse press, which only the page has.
    menu.popup(null, null, null, 0, serverTime())
  })
}

export const menuOperations = {
  'menus.createTray': createTray,
  'menus.setTrayMenu': (entries) => tray?.set_menu(buildMenu(entries)),
  'menus.destroyTray': () => tray?.set_status(AppIndicator.IndicatorStatus.PASSIVE),
  'menus.popup': popup,
} satisfies Served<HelperOperations>
