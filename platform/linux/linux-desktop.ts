import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import type { Desktop } from '../desktop.ts'
import type { Drag } from '../drag.ts'
import { Emitter } from '../events.ts'
import { appFolders, builtPath, privateFolder } from '../folders.ts'
import type { DesktopWindow } from '../windows.ts'
import { LinuxLoginItem } from './desktop-entry.ts'
import { HelperProcess } from './helper-process.ts'
import { LinuxApp } from './linux-app.ts'
import { LinuxClipboard } from './linux-clipboard.ts'
import { LinuxDialogs } from './linux-dialogs.ts'
import { connectKeyboard, LinuxKeyboard } from './linux-keyboard.ts'
import { LinuxMedia } from './linux-media.ts'
import { LinuxMenus } from './linux-menus.ts'
import { LinuxScreen } from './linux-screen.ts'
import { LinuxSecrets } from './linux-secrets.ts'
import { WaylandShortcuts } from './wayland-shortcuts.ts'
import { X11Shortcuts } from './x11-shortcuts.ts'
import { LinuxUpdater } from './linux-updater.ts'
import { LinuxWindows } from './linux-windows.ts'

class LinuxDrag extends Emitter<{ 'drag-ended': [window: DesktopWindow] }> implements Drag {
  constructor(
    readonly helper: HelperProcess,
    windows: LinuxWindows,
  ) {
    super()
    helper.serve({
      'drag.ended': (id) => {
        const window = windows.find(id)
        if (window) this.emit('drag-ended', window)
      },
    })
  }

  startFileDrag = (window: DesktopWindow, paths: readonly string[], icon?: Uint8Array) =>
    this.helper.ask('drag.start', window.id, paths, icon ?? null)
}

interface LinuxDesktopOptions {
  /** The Ed25519 key, in PEM, that installers are signed for. */
  updateKey?: string
  /** The process behind all windows, when it was started already. */
  helper?: ChildProcess
}

/** The desktop of an X11 session, or of a Wayland session through its X server. */
export function createLinuxDesktop({ updateKey, helper: ahead }: LinuxDesktopOptions = {}): Desktop {
  const helper = new HelperProcess(ahead)
  const windows = new LinuxWindows(helper)
  const screen = new LinuxScreen(helper)
  const dialogs = new LinuxDialogs(helper)
  const media = new LinuxMedia(helper, windows, dialogs)

  const start = async () => {
    const facts = await helper.start({
      pageStorage: privateFolder(join(appFolders().data, 'pages')),
      pageCache: privateFolder(join(process.env.XDG_CACHE_HOME || join(appFolders().home, '.cache'), 'vellumate')),
      schemes: media.schemes,
      windowIcon: builtPath('icons/icon-128.png'),
    })
    Object.assign(app.info.versions, facts.versions)
    dialogs.noticesSupported = facts.noticesSupported
    await screen.begin(facts.look, facts.systemDark)
  }
  const app = new LinuxApp(start, () => helper.endNow())
  helper.onSessionOver(() => app.quit())
  helper.onLost((gone) => {
    app.emit('child-gone', gone)
    windows.loseAll()
  })

  const server = connectKeyboard(helper)

  return {
    app,
    windows,
    screen,
    clipboard: new LinuxClipboard(helper),
    dialogs,
    media,
    shortcuts: process.env.WAYLAND_DISPLAY ? new WaylandShortcuts(helper, screen) : new X11Shortcuts(helper, server),
    keyboard: new LinuxKeyboard(helper, server),
    menus: new LinuxMenus(helper),
    drag: new LinuxDrag(helper, windows),
    secrets: new LinuxSecrets(helper),
    login: new LinuxLoginItem(),
    updater: new LinuxUpdater(updateKey),
  }
}
