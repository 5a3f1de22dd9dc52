import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Desktop } from '../desktop.ts'
import type { Drag } from '../drag.ts'
import { Emitter } from '../events.ts'
import { appFolders, builtPath, privateFolder } from '../folders.ts'
import type { HeldKeyboard, HookedKey, Keyboard, PasteKeys } from '../keyboard.ts'
import type { DesktopWindow } from '../windows.ts'
import { LinuxLoginItem } from './desktop-entry.ts'
import { MARK_KEYCODE, X11Keyboard } from './held-keyboard.ts'
import { HelperProcess } from './helper-process.ts'
import { LinuxApp } from './linux-app.ts'
import { LinuxClipboard } from './linux-clipboard.ts'
import { LinuxDialogs } from './linux-dialogs.ts'
import { LinuxMedia } from './linux-media.ts'
import { LinuxMenus } from './linux-menus.ts'
import { LinuxScreen } from './linux-screen.ts'
import { LinuxSecrets } from './linux-secrets.ts'
import { LinuxShortcuts } from './linux-shortcuts.ts'
import { LinuxUpdater } from './linux-updater.ts'
import { LinuxWindows } from './linux-windows.ts'
import { findTool } from './spawn-helper.ts'

/** That key as the hook reports it. */
const MARK_CODE = 3584 + MARK_KEYCODE - 8
/** News of typed keys goes through some hands. */
const MARK_MS = 1000

class LinuxKeyboard extends Emitter<{ keydown: [key: HookedKey]; mousedown: [] }> implements Keyboard {
  #isHooked = false
  #server: X11Keyboard | undefined
  #onMark = () => {}

  constructor(readonly helper: HelperProcess) {
    super()
    helper.onRestart(() => this.#isHooked && void this.startHook())
    helper.serve({
      'keyboard.keydown': (key) => (key.code === MARK_CODE ? this.#onMark() : this.emit('keydown', key)),
      'keyboard.mousedown': () => this.emit('mousedown'),
    })
  }

  /** Under Wayland the X server hears only the keys of its own programs. */
  hookAvailable = async () => !process.env.WAYLAND_DISPLAY && findTool('xinput') !== undefined
  startHook = async () => {
    this.#isHooked = (await this.hookAvailable()) && (await this.helper.ask('keyboard.startHook').catch(() => false))
    if (this.#isHooked) await this.#x11Keyboard().catch((error: Error) => console.warn('[keyboard]', error.message))
    return this.#isHooked
  }
  modifiersHeld = () => this.helper.ask('keyboard.modifiersHeld')
  hasReturned = () => this.helper.ask('keyboard.hasReturned')
  async #x11Keyboard(): Promise<X11Keyboard> {
    if (!this.#server?.isOpen)
      this.#server = await X11Keyboard.open({
        select: () => this.helper.ask('clipboard.select'),
        untilFetched: async (pressKeys) => {
          const before = await this.helper.ask('clipboard.fetches')
          await pressKeys()
          await this.helper.ask('clipboard.fetchedAgain', before)
        },
      })
    return this.#server
  }

  async hold(atHand: () => void): Promise<HeldKeyboard | null> {
    if (process.env.WAYLAND_DISPLAY) return null
    const marked = new Promise<void>((resolve) => {
      this.#onMark = () => {
        atHand()
        resolve()
      }
    })
    const held = await (await this.#x11Keyboard()).hold()
    const isMarked = held && (await Promise.race([marked.then(() => true), wait(MARK_MS, false)]))
    if (isMarked) return held
    await held?.release()
    return null
  }
  pressPaste = async (keys: PasteKeys) =>
    Boolean(process.env.WAYLAND_DISPLAY) && this.helper.ask('keyboard.pressPaste', keys)
}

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

  return {
    app,
    windows,
    screen,
    clipboard: new LinuxClipboard(helper),
    dialogs,
    media,
    shortcuts: new LinuxShortcuts(helper, screen),
    keyboard: new LinuxKeyboard(helper),
    menus: new LinuxMenus(helper),
    drag: new LinuxDrag(helper, windows),
    secrets: new LinuxSecrets(helper),
    login: new LinuxLoginItem(),
    updater: new LinuxUpdater(updateKey),
  }
}
