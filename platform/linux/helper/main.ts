import Gdk from 'gi://Gdk?version=3.0'
import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import WebKit2 from 'gi://WebKit2?version=4.1'
import { exit } from 'system'
import { type HelperFacts, type HelperOperations, type HelperStart, LETS_GO, NO_DISPLAY } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { activeWindow, watchActiveWindow } from './active-window.ts'
import { clipboardOperations, leaveClipboard, watchClipboard } from './clipboard.ts'
import { core, listen } from './core.ts'
import { dialogOperations, watchNotices } from './dialogs.ts'
import { dragOperations } from './drag.ts'
import { coreIsAlive } from './hung-core.ts'
import { leaveOutIdleInputMethod, leaveOutMissingInputMethod } from './input-method.ts'
import { keyboardOperations } from './keyboard.ts'
import { findLayers } from './layers.ts'
import { menuOperations } from './menus.ts'
import { openPageContext, spareGraphics } from './page-context.ts'
import { introduce } from './portal.ts'
import { releaseShortcuts, shortcutOperations } from './portal-shortcuts.ts'
import { typePastReaders } from './reader-keys.ts'
import { askScheme, isWayland, look, systemPrefersDark, watchScreen } from './screen.ts'
import { secretOperations } from './secrets.ts'
import { closeWindows, windowOfView, windowOperations } from './windows.ts'
import { findWorkplace } from './workplace.ts'

async function start(wish: HelperStart): Promise<HelperFacts> {
  try {
    Gtk.Window.set_default_icon_from_file(wish.windowIcon)
  } catch {
    // Not built yet: the system has an icon for windows without one.
  }
  openPageContext(wish, windowOfView)
  watchScreen()
  watchClipboard()
  watchActiveWindow()
  await introduce()
  const [noticesSupported] = await Promise.all([watchNotices(), askScheme()])
  const gtk = [Gtk.get_major_version(), Gtk.get_minor_version(), Gtk.get_micro_version()]
  const webkit = [WebKit2.get_major_version(), WebKit2.get_minor_version(), WebKit2.get_micro_version()]
  return {
    versions: { gtk: gtk.join('.'), webkit: webkit.join('.') },
    look: look(),
    systemDark: systemPrefersDark(),
    noticesSupported,
  }
}

/** Where windows cannot be placed, Wayland's own X server lets them. */
function switchToXServer(): void {
  const server = Gdk.DisplayManager.get().open_display(GLib.getenv('DISPLAY') ?? ':0')
  if (server) Gdk.DisplayManager.get().set_default_display(server)
}

let ending = false

/** Keys and windows go back to the user first: a new start may wait for them. */
async function end(): Promise<void> {
  if (ending) return
  ending = true
  coreIsAlive(null)
  closeWindows()
  void releaseShortcuts()
  Gio.File.new_for_path('/proc/self/comm').append_to(Gio.FileCreateFlags.NONE, null).write(LETS_GO, null)
  await leaveClipboard()
  Gtk.main_quit()
}

spareGraphics()
if (!Gtk.init_check(null)[0]) exit(NO_DISPLAY)
GLib.set_prgname('vellumate')
leaveOutMissingInputMethod()
if (isWayland() && !findLayers()) switchToXServer()
leaveOutIdleInputMethod()

core.serve({
  start,
  'screen.look': async () => {
    await findWorkplace()
    return look()
  },
  'screen.activeWindow': activeWindow,
  ...windowOperations,
  ...clipboardOperations,
  ...shortcutOperations,
  ...keyboardOperations,
  ...menuOperations,
  ...dialogOperations,
  ...dragOperations,
  ...secretOperations,
} satisfies Served<HelperOperations>)

typePastReaders().catch(() => {}) // No screen reader can be here.
void listen().then(end)
Gtk.main()
exit(0)
