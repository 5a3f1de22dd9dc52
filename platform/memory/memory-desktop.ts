import { randomBytes } from 'node:crypto'
import type { App, AppEvents, AppInfo } from '../app.ts'
import type { Desktop } from '../desktop.ts'
import type { Dialogs, MessageBox, Notice, OpenFile, PickFolder, SaveFile } from '../dialogs.ts'
import type { Drag } from '../drag.ts'
import { Emitter } from '../events.ts'
import type { HookedKey, Keyboard, PasteAnswer, PasteKeys } from '../keyboard.ts'
import type { LoginItem } from '../login.ts'
import type { Media, SchemeAnswer, SchemeHandler } from '../media.ts'
import type { MenuAction, MenuTemplate, Menus } from '../menus.ts'
import type { ActiveWindow, Display, Screen, ScreenEvents, ScreenLook, ThemeSource } from '../screen.ts'
import { SEALING_KEY_BYTES, sealText, unsealText } from '../sealing.ts'
import type { Secrets, SecretsState } from '../secrets.ts'
import type { Shortcuts } from '../shortcuts.ts'
import type { Updater, UpdaterEvents, UpdaterOptions } from '../updater.ts'
import type { DesktopWindow } from '../windows.ts'
import { Calls } from './calls.ts'
import { MemoryClipboard } from './memory-clipboard.ts'
import { MemoryWindows } from './memory-windows.ts'

export interface MemoryDesktopOptions {
  info?: Partial<AppInfo>
  /** The key of the system's secret storage; the same one again stands for the next run of the same user. */
  secretKey?: Uint8Array
}

class MemoryApp extends Emitter<AppEvents> implements App {
  /** False: another instance holds the lock. */
  isFirst = true
  trusted = true
  ended: 'quit' | 'exit' | undefined
  readonly info: AppInfo

  constructor(
    readonly calls: Calls,
    info: Partial<AppInfo> = {},
  ) {
    super()
    this.info = {
      platform: 'linux',
      osRelease: '6.1.0',
      architecture: 'x64',
      hostName: 'test-machine',
      locale: 'en-GB',
      timeZone: 'Europe/London',
      version: '0.1.0',
      versions: {},
      isPackaged: false,
      execPath: process.execPath,
      startedAt: Date.now(),
      ...info,
    }
  }

  lock = (argv: readonly string[]) => this.calls.run('app.lock', [argv], () => this.isFirst)
  ready = () => this.calls.run('app.ready', [], () => {})
  relaunch = () => void this.calls.made.push({ name: 'app.relaunch', args: [] })
  focusApp = () => void this.calls.made.push({ name: 'app.focusApp', args: [] })
  hideDock = () => void this.calls.made.push({ name: 'app.hideDock', args: [] })
  keepRunning = () => void this.calls.made.push({ name: 'app.keepRunning', args: [] })

  quit(): void {
    this.calls.made.push({ name: 'app.quit', args: [] })
    this.emit('before-quit')
    this.emit('will-quit')
    this.ended = 'quit'
  }

  exit(code: number): never {
    this.calls.made.push({ name: 'app.exit', args: [code] })
    this.ended = 'exit'
    // The test goes on where a real process would be gone; nothing after the call may run.
    throw new Error(`The program has ended with code ${code}`)
  }

  isTrusted(prompt: boolean): boolean {
    this.calls.made.push({ name: 'app.isTrusted', args: [prompt] })
    return this.trusted
  }
}

const ONE_DISPLAY: Display = {
  id: 1,
  bounds: { x: 0, y: 0, width: 1440, height: 900 },
  workArea: { x: 0, y: 0, width: 1440, height: 900 },
}

class MemoryScreen extends Emitter<ScreenEvents> implements Screen {
  /** What `look()` will find. */
  next: ScreenLook = { pointer: { x: 720, y: 450 }, displays: [ONE_DISPLAY], primary: ONE_DISPLAY }
  lastLook: ScreenLook = this.next
  windowInFront: ActiveWindow | null = null
  themeSource: ThemeSource = 'system'

  constructor(readonly calls: Calls) {
    super()
  }

  look = () => this.calls.run('screen.look', [], () => (this.lastLook = this.next))

  activeWindow = () => this.calls.run('screen.activeWindow', [], () => this.windowInFront)

  get prefersDark(): boolean {
    return this.themeSource === 'dark'
  }

  setThemeSource(source: ThemeSource): Promise<void> {
    return this.calls.run('screen.setThemeSource', [source], () => {
      const before = this.prefersDark
      this.themeSource = source
      if (this.prefersDark !== before) this.emit('appearance-changed', this.prefersDark)
    })
  }
}

class MemoryShortcuts extends Emitter<{ pressed: [accelerator: string, time: number] }> implements Shortcuts {
  /** Held by other programs. */
  readonly taken = new Set<string>()
  readonly held = new Set<string>()
  lent = true

  constructor(readonly calls: Calls) {
    super()
  }

  settle = (mayAsk: boolean) => void this.calls.run('shortcuts.settle', [mayAsk], () => {})
  areLent = () => this.calls.run('shortcuts.areLent', [], () => this.lent)
  register = (accelerator: string) =>
    this.calls.run('shortcuts.register', [accelerator], () => {
      if (!accelerator || !this.lent || this.taken.has(accelerator)) return false
      this.held.add(accelerator)
      return true
    })
  unregister = (accelerators: readonly string[]) =>
    this.calls.run('shortcuts.unregister', [accelerators], () => accelerators.forEach((one) => this.held.delete(one)))
  isRegistered = (accelerators: readonly string[]) =>
    this.calls.run('shortcuts.isRegistered', [accelerators], () => accelerators.map((one) => this.held.has(one)))

  /** The user presses the keys; false when nobody here listens for them. */
  press(accelerator: string): boolean {
    if (!this.held.has(accelerator)) return false
    this.emit('pressed', accelerator, Date.now())
    return true
  }
}

class MemoryKeyboard extends Emitter<{ keydown: [key: HookedKey]; mousedown: [] }> implements Keyboard {
  available = true
  modifiers = false
  /** Whether the window that was in front has the keyboard back. */
  returned = true
  /** What the window in front calls itself. */
  inFront: string | undefined = '"editor"'
  /** Whether the system pastes for us. */
  pastes: PasteAnswer = true

  constructor(readonly calls: Calls) {
    super()
  }

  hookAvailable = () => this.calls.run('keyboard.hookAvailable', [], () => this.available)
  startHook = () => this.calls.run('keyboard.startHook', [], () => this.available)
  modifiersHeld = () => this.calls.run('keyboard.modifiersHeld', [], () => this.modifiers)
  hold = async () => null
  hasReturned = () => this.calls.run('keyboard.hasReturned', [], () => this.returned)
  countUnseen = async () => null
  windowInFront = async () => this.inFront
  pressPaste = (keys: PasteKeys, erased?: number) =>
    this.calls.run('keyboard.pressPaste', [keys, erased], () => this.pastes)
}

/** Finds an entry by its label, inside submenus too, and picks it. */
function pickFrom(template: MenuTemplate, label: string): void {
  const entries = template.flatMap((entry): (MenuAction | 'separator')[] =>
    entry !== 'separator' && 'submenu' in entry ? [...entry.submenu] : [entry],
  )
  const entry = entries.find((one): one is MenuAction => one !== 'separator' && one.label === label)
  if (!entry || entry.enabled === false) throw new Error(`The menu offers no "${label}"`)
  entry.pick?.()
}

class MemoryMenus extends Emitter<{ 'tray-double-click': [] }> implements Menus {
  tray: { icon: string; tooltip: string; title: string; menu: MenuTemplate } | undefined
  /** The menu that was popped up last. */
  shown: MenuTemplate = []

  constructor(readonly calls: Calls) {
    super()
  }

  createTray = (icon: string) =>
    this.calls.run('menus.createTray', [icon], () => void (this.tray = { icon, tooltip: '', title: '', menu: [] }))
  hasTray = () => this.calls.run('menus.hasTray', [], () => true)
  setTrayIcon = (icon: string) => this.#setTray('setTrayIcon', { icon })
  setTrayTooltip = (tooltip: string) => this.#setTray('setTrayTooltip', { tooltip })
  setTrayTitle = (title: string) => this.#setTray('setTrayTitle', { title })
  setTrayMenu = (menu: MenuTemplate) => this.#setTray('setTrayMenu', { menu })
  destroyTray = () => this.calls.run('menus.destroyTray', [], () => void (this.tray = undefined))
  popup = (template: MenuTemplate, window?: DesktopWindow) =>
    this.calls.run('menus.popup', [template, window], () => void (this.shown = template))

  #setTray(name: string, change: Partial<NonNullable<MemoryMenus['tray']>>): Promise<void> {
    return this.calls.run(`menus.${name}`, Object.values(change), () => {
      if (this.tray) Object.assign(this.tray, change)
    })
  }

  pickTray(label: string): void {
    pickFrom(this.tray?.menu ?? [], label)
  }

  pickShown(label: string): void {
    pickFrom(this.shown, label)
  }
}

class MemoryDialogs implements Dialogs {
  noticesSupported = true
  /** What the user will do, in turn: a button's index, a path, or undefined to cancel (also when this is empty). */
  readonly answers: (number | string | undefined)[] = []
  readonly notices: Notice[] = []
  /** The error text of `openPath`. */
  openError = ''
  icon: Uint8Array | undefined

  constructor(readonly calls: Calls) {}

  #path(name: string, args: unknown[]): Promise<string | undefined> {
    return this.calls.run(`dialogs.${name}`, args, () => this.answers.shift() as string | undefined)
  }

  errorBox = (title: string, text: string) => this.calls.run('dialogs.errorBox', [title, text], () => {})
  messageBox = (box: MessageBox, window?: DesktopWindow) =>
    this.calls.run(
      'dialogs.messageBox',
      [box, window],
      () => (this.answers.shift() as number | undefined) ?? box.cancel ?? 0,
    )
  saveFile = (dialog: SaveFile, window?: DesktopWindow) => this.#path('saveFile', [dialog, window])
  openFile = (dialog: OpenFile, window?: DesktopWindow) => this.#path('openFile', [dialog, window])
  pickFolder = (dialog: PickFolder, window?: DesktopWindow) => this.#path('pickFolder', [dialog, window])
  notify = (notice: Notice) => this.calls.run('dialogs.notify', [notice], () => void this.notices.push(notice))
  openExternal = (url: string) => this.calls.run('dialogs.openExternal', [url], () => {})
  openPath = (path: string) => this.calls.run('dialogs.openPath', [path], () => this.openError)
  reveal = (path: string) => this.calls.run('dialogs.reveal', [path], () => {})
  quickPreview = (path: string, window?: DesktopWindow) =>
    this.calls.run('dialogs.quickPreview', [path, window], () => this.openError)
  fileIcon = (path: string) => this.calls.run('dialogs.fileIcon', [path], () => this.icon)
}

class MemoryDrag extends Emitter<{ 'drag-ended': [window: DesktopWindow] }> implements Drag {
  constructor(readonly calls: Calls) {
    super()
  }

  startFileDrag = (window: DesktopWindow, paths: readonly string[], icon?: Uint8Array) =>
    this.calls.run('drag.startFileDrag', [window, paths, icon], () => {})
}

class MemoryMedia implements Media {
  schemes: string[] = []
  #handler: SchemeHandler | undefined

  registerScheme = (scheme: string) => void this.schemes.push(scheme)
  handleScheme = (handler: SchemeHandler) => void (this.#handler = handler)

  /** A page loads an address of a registered scheme. */
  async request(url: string): Promise<SchemeAnswer> {
    return this.#handler ? this.#handler({ url, method: 'GET' }) : { status: 404 }
  }
}

class MemorySecrets implements Secrets {
  /** How the system's storage is; taken in by `open`. */
  service: SecretsState = 'open'
  /** What the user does when asked to unlock it. */
  unlocks = true
  available = false

  constructor(
    readonly calls: Calls,
    readonly key: Uint8Array,
  ) {}

  open = (wish = { ask: false }) =>
    this.calls.run('secrets.open', [wish], () => {
      if (this.service === 'locked' && wish.ask && this.unlocks) this.service = 'open'
      this.available ||= this.service === 'open'
      return this.available ? 'open' : this.service
    })

  seal(text: string): Uint8Array {
    this.#check()
    return sealText(this.key, text)
  }

  unseal(sealed: Uint8Array): string {
    this.#check()
    return unsealText(this.key, sealed)
  }

  #check(): void {
    if (!this.available) throw new Error('The system’s secret storage is unavailable')
  }
}

class MemoryLoginItem implements LoginItem {
  on = false

  constructor(readonly calls: Calls) {}

  setLoginItem = (on: boolean, name: string) =>
    this.calls.run('login.setLoginItem', [on, name], () => void (this.on = on))
  getLoginItem = () => this.calls.run('login.getLoginItem', [], () => this.on)
}

class MemoryUpdater extends Emitter<UpdaterEvents> implements Updater {
  available = false
  signed = true

  constructor(readonly calls: Calls) {
    super()
  }

  configure = (options: UpdaterOptions) => this.calls.run('updater.configure', [options], () => this.available)
  check = () => this.calls.run('updater.check', [], () => {})
  download = () => this.calls.run('updater.download', [], () => {})
  quitAndInstall = () => this.calls.run('updater.quitAndInstall', [], () => {})
  verifyInstaller = (path: string) => this.calls.run('updater.verifyInstaller', [path], () => this.signed)
}

/**
 * A desktop for tests that is all in memory: it writes down what the program asks (`calls`), and lets the test be the
 * user and the other programs (`clipboard.copy`, `shortcuts.press`, `menus.pickTray`, `dialogs.answers` …).
 */
export function createMemoryDesktop({ info, secretKey = randomBytes(SEALING_KEY_BYTES) }: MemoryDesktopOptions = {}) {
  const calls = new Calls()
  return {
    calls,
    app: new MemoryApp(calls, info),
    windows: new MemoryWindows(calls),
    screen: new MemoryScreen(calls),
    clipboard: new MemoryClipboard(calls),
    shortcuts: new MemoryShortcuts(calls),
    keyboard: new MemoryKeyboard(calls),
    menus: new MemoryMenus(calls),
    dialogs: new MemoryDialogs(calls),
    drag: new MemoryDrag(calls),
    media: new MemoryMedia(),
    secrets: new MemorySecrets(calls, secretKey),
    login: new MemoryLoginItem(calls),
    updater: new MemoryUpdater(calls),
  } satisfies Desktop & { calls: Calls }
}

export type MemoryDesktop = ReturnType<typeof createMemoryDesktop>
