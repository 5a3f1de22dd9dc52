import AppIndicator from 'gi://AyatanaAppIndicator3?version=0.1'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { parseAccelerator } from '../../accelerators.ts'
import type { Point } from '../../screen.ts'
import type { HelperOperations, WireMenuEntry } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { callBus } from './bus.ts'
import { core } from './core.ts'
import { menuKey } from './keys.ts'
import { fromPoints, isWayland, serverTime } from './screen.ts'
import { parentFor } from './windows.ts'

/**
 * A menu that is changed in place. The tray's menu is new after every copy, and GTK keeps some kilobytes of each menu
 * that it ever made.
 */
class LiveMenu {
  readonly menu = new Gtk.Menu()
  #items: LiveItem[] = []

  constructor(entries: readonly WireMenuEntry[]) {
    this.update(entries)
  }

  update(entries: readonly WireMenuEntry[]): void {
    for (const { item } of this.#items.splice(entries.length)) item.destroy()
    for (const [place, entry] of entries.entries()) {
      const old = this.#items[place]
      if (old?.update(entry)) continue
      old?.item.destroy()
      const made = new LiveItem(entry)
      this.#items[place] = made
      this.menu.insert(made.item, place)
      made.item.show_all()
    }
  }
}

/** Its keys are shown, never pressed. */
let shownKeys: Gtk.AccelGroup | undefined

function keysToShow(): Gtk.AccelGroup {
  if (!shownKeys) {
    shownKeys = new Gtk.AccelGroup()
    // Menu entries let go of it when they are freed, at the very end perhaps after it: a window never shown keeps it.
    new Gtk.Window().add_accel_group(shownKeys)
  }
  return shownKeys
}

class LiveItem {
  readonly item: Gtk.MenuItem
  readonly #submenu: LiveMenu | undefined
  #entry: WireMenuEntry

  constructor(entry: WireMenuEntry) {
    const { label, enabled = true, accelerator, submenu } = entry
    this.#entry = entry
    this.item = label === undefined ? new Gtk.SeparatorMenuItem() : Gtk.MenuItem.new_with_label(label)
    this.item.set_sensitive(enabled)
    if (submenu) {
      this.#submenu = new LiveMenu(submenu)
      this.item.set_submenu(this.#submenu.menu)
    }
    this.item.connect('activate', () => {
      if (this.#entry.id !== undefined) core.tell('menus.picked', this.#entry.id)
    })
    const combination = accelerator && parseAccelerator(accelerator, false)
    // Desktops that draw the tray's menu themselves are told only of accelerators that belong to a group.
    if (combination)
      this.item.add_accelerator('activate', keysToShow(), ...menuKey(combination), Gtk.AccelFlags.VISIBLE)
  }

  /** False when the entry is of another kind and needs an item of its own. */
  update(entry: WireMenuEntry): boolean {
    const old = this.#entry
    const isSeparator = (one: WireMenuEntry) => one.label === undefined
    if (isSeparator(entry) !== isSeparator(old) || entry.accelerator !== old.accelerator) return false
    if (!entry.submenu !== !old.submenu) return false
    this.#entry = entry
    if (entry.submenu) this.#submenu!.update(entry.submenu)
    if (entry.label !== undefined && entry.label !== old.label) this.item.set_label(entry.label)
    this.item.set_sensitive(entry.enabled ?? true)
    return true
  }
}

let tray: ReturnType<typeof AppIndicator.Indicator.new> | undefined
let trayMenu: LiveMenu | undefined
/** The menu that is up; kept here, or it would be collected while it is shown. */
let shown: LiveMenu | undefined

/** GNOME shows icons only with an extension, whose name on the bus tells of it; others have their own ways too. */
async function hasTray(): Promise<boolean> {
  if (!/\bGNOME\b/.test(GLib.getenv('XDG_CURRENT_DESKTOP') ?? '')) return true
  const bus = ['org.freedesktop.DBus', '/org/freedesktop/DBus', 'org.freedesktop.DBus'] as const
  const [isThere] = await callBus(bus, 'NameHasOwner', new GLib.Variant('(s)', ['org.kde.StatusNotifierWatcher']))
  return isThere === true
}

function showTray(iconPath: string, tooltip: string): void {
  const { Indicator, IndicatorCategory, IndicatorStatus } = AppIndicator
  // One process can show an icon of a name only once, so a later one takes over the first.
  tray ??= Indicator.new('vellumate', iconPath, IndicatorCategory.APPLICATION_STATUS)
  tray.set_icon_full(iconPath, tooltip)
  // Desktops show it as the tooltip.
  tray.set_title(tooltip)
  // Without a menu no icon is shown.
  trayMenu ??= new LiveMenu([])
  tray.set_menu(trayMenu.menu)
  tray.set_status(IndicatorStatus.ACTIVE)
}

/** Lets a menu come up at a place in a window, or as near as it fits. */
function positionAt(menu: Gtk.Menu, frame: Gtk.Window, place: Point): Gtk.MenuPositionFunc {
  const surface = frame.get_window()!
  const [, left = 0, top = 0] = surface.get_origin()
  const area = frame.get_display().get_monitor_at_window(surface).get_workarea()
  const [, { height }] = menu.get_preferred_size() as [unknown, Gtk.Requisition]
  const lowest = Math.max(area.y, area.y + area.height - height)
  return (() => [left + fromPoints(place.x), Math.min(top + fromPoints(place.y), lowest), false]) as never
}

function popup(entries: readonly WireMenuEntry[], window: number | null, place: Point | null): Promise<void> {
  shown?.menu.destroy()
  shown = new LiveMenu(entries)
  const { menu } = shown
  const frame = parentFor(window)
  if (frame) menu.attach_to_widget(frame, null)
  return new Promise((resolve) => {
    menu.connect('map', () => resolve())
    // The newer calls want the event of the mouse press, which only the page has.
    // Wayland tells nobody where a window is: there menus come up at the pointer.
    const position = frame && place && !isWayland() ? positionAt(menu, frame, place) : null
    menu.popup(null, null, position, 0, serverTime())
  })
}

export const menuOperations = {
  'menus.hasTray': hasTray,
  'menus.showTray': showTray,
  'menus.setTrayMenu': (entries) => trayMenu?.update(entries),
  'menus.destroyTray': () => tray?.set_status(AppIndicator.IndicatorStatus.PASSIVE),
  'menus.popup': popup,
} satisfies Served<HelperOperations>
