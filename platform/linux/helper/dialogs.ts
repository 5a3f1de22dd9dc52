import Gdk from 'gi://Gdk?version=3.0'
import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import type { FileFilter, MessageBox } from '../../dialogs.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { callBus, hearBus, START_MS } from './bus.ts'
import { core } from './core.ts'
import { hasLayers, isLayer, layOver } from './layers.ts'
import { serverTime } from './screen.ts'
import { focusWindow, parentFor } from './windows.ts'

/** Shows a dialog above its window; the answer is read before the dialog is gone. */
function run<Answer>(dialog: Gtk.Dialog, window: number | null, answer: (response: number) => Answer): Promise<Answer> {
  const parent = parentFor(window)
  if (parent) {
    // Over a layer stand only other layers.
    if (isLayer(parent)) layOver(dialog as never)
    else dialog.set_transient_for(parent)
    dialog.set_modal(true)
  }
  // The overlay is above everything else; what belongs to it has to be too.
  dialog.set_keep_above(true)
  dialog.set_position(parent ? Gtk.WindowPosition.CENTER_ON_PARENT : Gtk.WindowPosition.CENTER)
  return new Promise((resolve) => {
    dialog.connect('response', (_dialog, response) => {
      resolve(answer(response))
      const hadFocus = Gdk.Screen.get_default()!.get_active_window() === dialog.get_window()
      dialog.destroy()
      // Window managers hand the focus back to common windows, not to a dock such as the overlay.
      if (parent && hadFocus) focusWindow(window!)
    })
    dialog.show()
    dialog.present_with_time(serverTime())
  })
}

const MESSAGE_TYPES: Record<MessageBox['type'], Gtk.MessageType> = {
  info: Gtk.MessageType.INFO,
  warning: Gtk.MessageType.WARNING,
  error: Gtk.MessageType.ERROR,
  question: Gtk.MessageType.QUESTION,
}

function showMessage(box: MessageBox, window: number | null): Promise<number> {
  const dialog = new Gtk.MessageDialog({
    message_type: MESSAGE_TYPES[box.type],
    title: box.title,
    text: box.message,
    secondary_text: box.detail ?? '',
  })
  for (const [index, label] of box.buttons.entries()) dialog.add_button(label, index)
  dialog.set_default_response(box.default ?? 0)
  // Closing the box and Escape answer with a negative number.
  return run(dialog, window, (response) => (response >= 0 ? response : (box.cancel ?? 0)))
}

interface FileDialog {
  title: string
  action: Gtk.FileChooserAction
  button: string
  folder?: string
  name?: string
  filters?: readonly FileFilter[]
  canCreate?: boolean
}

function chooseFile(wish: FileDialog, window: number | null): Promise<string | null> {
  const dialog = new Gtk.FileChooserDialog({
    title: wish.title,
    action: wish.action,
    use_header_bar: hasLayers() ? 0 : -1,
  })
  dialog.add_button('Cancel', Gtk.ResponseType.CANCEL)
  dialog.add_button(wish.button, Gtk.ResponseType.ACCEPT)
  dialog.set_default_response(Gtk.ResponseType.ACCEPT)
  dialog.set_do_overwrite_confirmation(true)
  dialog.set_create_folders(wish.canCreate ?? true)
  if (wish.folder) dialog.set_current_folder(wish.folder)
  if (wish.name) dialog.set_current_name(wish.name)
  for (const { name, extensions } of wish.filters ?? []) {
    const filter = new Gtk.FileFilter()
    filter.set_name(name)
    for (const extension of extensions) filter.add_pattern(`*.${extension}`)
    dialog.add_filter(filter)
  }
  return run(dialog, window, (response) => (response === Gtk.ResponseType.ACCEPT ? dialog.get_filename() : null))
}

// Notices

const NOTICES = [
  'org.freedesktop.Notifications',
  '/org/freedesktop/Notifications',
  'org.freedesktop.Notifications',
] as const
const BUS = ['org.freedesktop.DBus', '/org/freedesktop/DBus', 'org.freedesktop.DBus'] as const

/** Our numbers of the notices on screen, by the server's. */
const noticesShown = new Map<number, number>()
let readsMarkup = false

/** Whether somebody shows notices here or could be started to. */
async function canNotify(): Promise<boolean> {
  try {
    const [running] = (await callBus(BUS, 'ListNames', null)) as [string[]]
    const [startable] = (await callBus(BUS, 'ListActivatableNames', null)) as [string[]]
    if (![...running, ...startable].includes(NOTICES[0])) return false
    const [abilities] = (await callBus(NOTICES, 'GetCapabilities', null)) as [string[]]
    readsMarkup = abilities.includes('body-markup')
    return true
  } catch {
    return false
  }
}

/** Tells whether notices can be shown, and from then on whenever that changes: a desktop may start them after us. */
export function watchNotices(): Promise<boolean> {
  const hear = (signal: string, heard: (id: number) => void) =>
    hearBus('session', NOTICES[2], signal, ([shown]) => {
      const id = noticesShown.get(shown as number)
      if (id !== undefined) heard(id)
    })
  hear('ActionInvoked', (id) => core.tell('dialogs.notice-clicked', id))
  hear('NotificationClosed', (id) => {
    core.tell('dialogs.notice-closed', id)
    for (const [theirs, ours] of noticesShown) if (ours === id) noticesShown.delete(theirs)
  })
  const follow = async () => core.tell('dialogs.notices-supported', await canNotify())
  hearBus('session', BUS[2], 'NameOwnerChanged', () => void follow(), NOTICES[0])
  return canNotify()
}

/** Stays in full until it is taken away; others last some seconds, and GNOME shows one line of them. */
const URGENT = { urgency: GLib.Variant.new_byte(2) }

async function show(title: string, body: string, hints: Record<string, GLib.Variant> = {}): Promise<number> {
  const text = readsMarkup ? GLib.markup_escape_text(body, -1) : body
  const args = new GLib.Variant('(susssasa{sv}i)', [
    'Vellumate',
    0,
    'vellumate',
    title,
    text,
    ['default', 'Open'],
    hints,
    -1,
  ])
  const [shown] = (await callBus(NOTICES, 'Notify', args)) as [number]
  return shown
}

async function notify(id: number, title: string, body: string): Promise<void> {
  noticesShown.set(await show(title, body), id)
}

/** Explains a window that the desktop opens for us, while it waits for an answer; silent where nobody shows notices. */
export async function explain(title: string, body: string, answer?: Promise<unknown>): Promise<void> {
  try {
    const shown = await show(`Vellumate — ${title}`, body, answer && URGENT)
    if (!answer) return
    await answer
    await callBus(NOTICES, 'CloseNotification', new GLib.Variant('(u)', [shown]))
  } catch {
    // The window is there all the same.
  }
}

// Opening things

const open = (uri: string) =>
  new Promise<void>((resolve, reject) =>
    Gio.AppInfo.launch_default_for_uri_async(uri, null, null, (_source, result) => {
      try {
        Gio.AppInfo.launch_default_for_uri_finish(result)
        resolve()
      } catch (error) {
        reject(error)
      }
    }),
  )

async function reveal(path: string): Promise<void> {
  const manager = 'org.freedesktop.FileManager1'
  const args = new GLib.Variant('(ass)', [[GLib.filename_to_uri(path, null)], ''])
  try {
    await callBus([manager, '/org/freedesktop/FileManager1', manager], 'ShowItems', args, START_MS)
  } catch {
    // No file manager that can point at a file: its folder it is.
    await open(GLib.filename_to_uri(GLib.path_get_dirname(path), null))
  }
}

export const dialogOperations = {
  'dialogs.message': showMessage,
  'dialogs.save': ({ title, defaultPath, filters }, window) =>
    chooseFile(
      {
        title,
        action: Gtk.FileChooserAction.SAVE,
        button: 'Save',
        folder: defaultPath && GLib.path_get_dirname(defaultPath),
        name: defaultPath && GLib.path_get_basename(defaultPath),
        filters,
      },
      window,
    ),
  'dialogs.open': ({ title, defaultPath, filters }, window) =>
    chooseFile({ title, action: Gtk.FileChooserAction.OPEN, button: 'Open', folder: defaultPath, filters }, window),
  'dialogs.folder': ({ title, button = 'Choose', defaultPath, canCreate }, window) =>
    chooseFile(
      {
        title,
        action: Gtk.FileChooserAction.SELECT_FOLDER,
        button,
        folder: defaultPath,
        canCreate: canCreate ?? false,
      },
      window,
    ),
  'dialogs.notify': notify,
  'dialogs.openExternal': open,
  'dialogs.openPath': (path) => open(GLib.filename_to_uri(path, null)),
  'dialogs.reveal': reveal,
} satisfies Served<HelperOperations>
