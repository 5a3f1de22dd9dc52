import { Emitter } from '../events.ts'
import type { Bounds } from '../screen.ts'
import type {
  DesktopWindow,
  DesktopWindowKind,
  Material,
  OnTopLevel,
  PageRules,
  WindowEvents,
  WindowOptions,
  Windows,
} from '../windows.ts'
import type { Calls } from './calls.ts'

export class MemoryWindow extends Emitter<WindowEvents> implements DesktopWindow {
  isDestroyed = false
  isCrashed = false
  isLoading = false
  visible = false
  focused = false
  covered = false
  resizable: boolean
  opacity = 1
  clickThrough = false
  onTop: OnTopLevel | undefined
  background: string | undefined
  pageScript = ''
  url = ''
  readonly keys: string[] = []
  /** Answers `evaluate`. */
  page: (script: string) => unknown = () => true

  constructor(
    readonly id: number,
    readonly kind: DesktopWindowKind,
    readonly material: Material,
    public bounds: Bounds,
    readonly calls: Calls,
  ) {
    super()
    this.resizable = kind !== 'overlay'
  }

  #do<Answer>(name: string, args: unknown[], work: () => Answer): Promise<Answer | undefined> {
    return this.calls.run(`window.${name}`, [this, ...args], () => (this.isDestroyed ? undefined : work()))
  }

  async #set(name: string, args: unknown[], work: () => void): Promise<void> {
    await this.#do(name, args, work)
  }

  setBounds(bounds: Bounds): Promise<void> {
    if (!this.isDestroyed) this.bounds = { ...bounds }
    return this.#set('setBounds', [bounds], () => {})
  }

  show = () => this.#set('show', [], () => void ((this.visible = true), (this.focused = true)))
  showInactive = () => this.#set('showInactive', [], () => void (this.visible = true))
  hide = () => this.#set('hide', [], () => void ((this.visible = false), (this.focused = false)))
  focus = () => this.#set('focus', [], () => void ((this.focused = this.visible), (this.covered &&= !this.visible)))
  moveToFront = () => this.#set('moveToFront', [], () => {})
  restore = () => this.#set('restore', [], () => {})
  close = () => this.#set('close', [], () => this.end())
  yieldFocus = () => this.#set('yieldFocus', [], () => void (this.focused = false))
  isVisible = async () => (await this.#do('isVisible', [], () => this.visible)) ?? false
  hasKeyboard = async () => this.focused
  isCovered = async () => (await this.#do('isCovered', [], () => this.covered)) ?? false

  destroy(): Promise<void> {
    return this.calls.run('window.destroy', [this], () => this.end())
  }

  end(): void {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.visible = this.focused = false
    this.emit('closed')
  }

  setResizable = (on: boolean) => this.#set('setResizable', [on], () => void (this.resizable = on))
  setOpacity = (opacity: number) => this.#set('setOpacity', [opacity], () => void (this.opacity = opacity))
  setClickThrough = (on: boolean, forwardMoves = false) =>
    this.#set('setClickThrough', [on, forwardMoves], () => void (this.clickThrough = on))
  setAlwaysOnTop = (on: boolean, level: OnTopLevel = 'pop-up-menu') =>
    this.#set('setAlwaysOnTop', [on, level], () => void (this.onTop = on ? level : undefined))
  setOnAllWorkspaces = (on: boolean) => this.#set('setOnAllWorkspaces', [on], () => {})
  setBackground = (colour: string) => this.#set('setBackground', [colour], () => void (this.background = colour))

  consumeKeys = (accelerators: readonly string[]) =>
    this.#set('consumeKeys', [accelerators], () => void this.keys.push(...accelerators))
  setPageScript = (source: string) => this.#set('setPageScript', [source], () => void (this.pageScript = source))

  loadUrl(url: string): Promise<void> {
    this.isLoading = true
    return this.#set('loadUrl', [url], () => this.#load(url))
  }

  loadFile(path: string, fragment = ''): Promise<void> {
    this.isLoading = true
    return this.#set('loadFile', [path, fragment], () => this.#load(`file://${path}${fragment && `#${fragment}`}`))
  }

  #load(url: string): void {
    this.url = url
    // Later, as a real page does: the caller still has to add its listener.
    setImmediate(() => {
      if (this.isDestroyed || this.url !== url) return
      this.isLoading = false
      this.emit('page-loaded')
      this.emit('ready-to-show')
    })
  }

  evaluate = (script: string, userGesture = false) =>
    this.calls.run('window.evaluate', [this, script, userGesture], () => {
      this.#checkOpen()
      return this.page(script)
    })
  capturePage = () =>
    this.calls.run('window.capturePage', [this], () => {
      this.#checkOpen()
      return new Uint8Array()
    })

  #checkOpen(): void {
    if (this.isDestroyed) throw new Error('This window is closed')
  }

  beginMove = () => this.#set('beginMove', [], () => {})
  say = (text: string) => this.#set('say', [text], () => {})

  /** The user presses a key while the window has the focus. True when the page was kept from seeing it. */
  press(accelerator: string): boolean {
    if (!this.keys.includes(accelerator)) return false
    this.emit('key', accelerator)
    return true
  }

  /** The page's process ends. */
  losePage(reason: 'clean-exit' | 'crashed' | 'oom' = 'crashed'): void {
    this.isCrashed = true
    this.emit('page-gone', { reason, exitCode: reason === 'clean-exit' ? 0 : 1 })
  }
}

export class MemoryWindows extends Emitter<{ 'window-created': [window: DesktopWindow] }> implements Windows {
  rules: PageRules | undefined
  #windows: MemoryWindow[] = []

  constructor(readonly calls: Calls) {
    super()
  }

  get all(): readonly MemoryWindow[] {
    return this.#windows.filter((window) => !window.isDestroyed)
  }

  create<Kind extends keyof WindowOptions>(kind: Kind, options: WindowOptions[Kind]): MemoryWindow {
    this.calls.made.push({ name: 'windows.create', args: [kind, options] })
    const bounds = 'bounds' in options ? options.bounds : { x: 0, y: 0, width: options.width, height: options.height }
    const window = this.#add(kind, 'material' in options ? options.material : 'none', bounds)
    if ('background' in options) window.background = options.background
    return window
  }

  /** A page opens one of the allowed hosts. */
  openPopup(): MemoryWindow {
    return this.#add('popup', 'none', { x: 0, y: 0, width: 480, height: 720 })
  }

  #add(kind: DesktopWindowKind, material: Material, bounds: Bounds): MemoryWindow {
    const window = new MemoryWindow(this.#windows.length + 1, kind, material, { ...bounds }, this.calls)
    this.#windows.push(window)
    this.emit('window-created', window)
    return window
  }

  setPageRules(rules: PageRules): void {
    this.rules = rules
  }
}
