import Gdk from 'gi://Gdk?version=3.0'
import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { accessibilityBus } from './accessible-window.ts'
import { callBus, hearBus } from './bus.ts'

const STATUS = 'org.a11y.Status'
const LISTENERS = [
  'org.a11y.atspi.Registry',
  '/org/a11y/atspi/registry/deviceeventcontroller',
  'org.a11y.atspi.DeviceEventController',
] as const

/** Screen readers have their own commands on these keys, and on others while one of the first is down. */
const COMMANDING = ['Insert', 'KP_Insert', 'Caps_Lock']
const isCommand = (name: string) => COMMANDING.includes(name) || /^KP_\D/.test(name)

let isCommanding = false

/** Only a key that types something, or chooses it: a reader may keep all others for itself. */
function onlyTypes(event: Gdk.Event): boolean {
  const name = Gdk.keyval_name(event.get_keyval()[1]) ?? ''
  if (COMMANDING.includes(name)) isCommanding = event.get_event_type() === Gdk.EventType.KEY_PRESS
  const { CONTROL_MASK, MOD1_MASK, MOD4_MASK } = Gdk.ModifierType
  const isCombined = (event.get_state()[1] & (CONTROL_MASK | MOD1_MASK | MOD4_MASK)) !== 0
  return !isCommanding && !isCombined && !isCommand(name)
}

/** What the toolkit would tell of a key. */
function description(event: Gdk.Event): GLib.Variant {
  const isUp = event.get_event_type() === Gdk.EventType.KEY_RELEASE ? 1 : 0
  const [, value] = event.get_keyval()
  const letter = Gdk.keyval_to_unicode(value)
  const text = letter > 0x20 ? String.fromCodePoint(letter) : (Gdk.keyval_name(value) ?? '')
  const modifiers = event.get_state()[1] & Gdk.ModifierType.MODIFIER_MASK & 0xff
  return new GLib.Variant('((uinnisb))', [
    [isUp, value, event.get_keycode()[1], modifiers, event.get_time() | 0, text, true],
  ])
}

function tellReader(event: Gdk.Event): void {
  const told = description(event)
  accessibilityBus()
    .then((bus) => bus.call(...LISTENERS, 'NotifyListenersAsync', told, null, Gio.DBusCallFlags.NONE, -1, null))
    .catch(() => {}) // Then it stays silent about this key.
}

let isHandling = false

function handleEvents(): void {
  if (isHandling) return
  isHandling = true
  Gdk.event_handler_set((event) => {
    const isKey = [Gdk.EventType.KEY_PRESS, Gdk.EventType.KEY_RELEASE].includes(event.get_event_type())
    const widget = isKey && onlyTypes(event) ? (Gtk.grab_get_current() ?? Gtk.get_event_widget(event)) : null
    if (!widget) return Gtk.main_do_event(event)
    tellReader(event)
    Gtk.propagate_event(widget, event)
  })
}

/**
 * The toolkit asks a screen reader about each key before the window gets it, and waits half a second for the answer. The
 * reader is busy with a window that just opened, or waits itself for the page, which waits for us: what was typed came
 * seconds later or got lost. So keys that type are only told to it.
 */
export async function typePastReaders(): Promise<void> {
  hearBus(
    'session',
    'org.freedesktop.DBus.Properties',
    'PropertiesChanged',
    ([, changed]) => (changed as { IsEnabled?: boolean }).IsEnabled && handleEvents(),
    STATUS,
  )
  const properties = ['org.a11y.Bus', '/org/a11y/bus', 'org.freedesktop.DBus.Properties'] as const
  const [isEnabled] = await callBus(properties, 'Get', new GLib.Variant('(ss)', [STATUS, 'IsEnabled']))
  if (isEnabled) handleEvents()
}
