import { pathToFileURL } from 'node:url'
import { Emitter } from '../events.ts'
import type { Bounds } from '../screen.ts'
import type {
  DesktopWindow,
  DesktopWindowKind,
  Material,
  PageGone,
  PageRules,
  WindowEvents,
  WindowOptions,
  Windows,
} from '../windows.ts'
import type { HelperProcess } from './helper-process.ts'
import type { HelperOperations } from './protocol.ts'

type WindowOperation = Exclude<Extract<keyof HelperOperations, `window.${string}`>, 'window.setRules'>
type Rest<Name extends WindowOperation> =
  Parameters<HelperOperations[Name]> extends [number, ...infer Args] ? Args : never

const CLOSED = 'This window is closed'

class LinuxWindow extends Emitter<WindowEvents> implements DesktopWindow {
  readonly material: Material = 'none'
  isDestroyed = false
  isCrashed = false
  isLoading = false
  #moving = false
  #nextBounds: Bounds | undefined

  constructor(
    readonly id: number,
    readonly kind: DesktopWindowKind,
    public bounds: Bounds,
    readonly helper: HelperProcess,
  ) {
    super()
  }

  #do<Name extends WindowOperation>(name: Name, ...args: Rest<Name>): Promise<void> {
    if (this.isDestroyed) return Promise.resolve()
    void this.#sendBounds()
    return this.#ask(name, ...args) as Promise<void>
  }

  /** Logs a failure, and hands out the very promise that it did so for: callers may leave it unawaited. */
  #ask<Name extends WindowOperation>(name: Name, ...args: Rest<Name>) {
    const answer = this.helper.ask(name, ...([this.id, ...args] as never))
    answer.catch((error: Error) => {
      if (!this.isDestroyed) console.error(`[desktop] ${name}: ${error.message}`)
    })
    return answer
  }

  /** Slides ask for a place every few milliseconds: while one is on its way only the newest waits behind it. */
  async setBounds(bounds: Bounds): Promise<void> {
    if (this.isDestroyed) return
    this.bounds = { ...bounds }
    this.#nextBounds = this.bounds
    if (!this.#moving) await this.#sendBounds()
  }

  async #sendBounds(): Promise<void> {
    const bounds = this.#nextBounds
    if (!bounds) return
    this.#nextBounds = undefined
    this.#moving = true
    await this.#ask('window.setBounds', bounds).catch(() => {})
    this.#moving = false
    await this.#sendBounds()
  }

  show = () => this.#do('window.show', true)
  showInactive = () => this.#do('window.show', false)
  hide = () => this.#do('window.hide')
  focus = () => this.#do('window.focus')
  moveToFront = () => this.#do('window.focus')
  restore = () => this.#do('window.restore')
  close = () => this.#do('window.close')
  yieldFocus = () => this.#do('window.yieldFocus')
  isVisible = async () => !this.isDestroyed && this.#ask('window.isVisible')
  hasKeyboard = async () => !this.isDestroyed && this.#ask('window.hasKeyboard')
  isCovered = async () => !this.isDestroyed && this.#ask('window.isCovered')

  destroy(): Promise<void> {
    if (this.isDestroyed) return Promise.resolve()
    const answer = this.#ask('window.destroy')
    this.end()
    return answer
  }

  end(): void {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.emit('closed')
  }

  setResizable = (on: boolean) => this.#do('window.setResizable', on)
  setOpacity = (opacity: number) => this.#do('window.setOpacity', opacity)
  setClickThrough = (on: boolean) => this.#do('window.setClickThrough', on)
  setAlwaysOnTop = (on: boolean) => this.#do('window.setAlwaysOnTop', on)
  setOnAllWorkspaces = (on: boolean) => this.#do('window.setOnAllWorkspaces', on)
  setBackground = (colour: string) => this.#do('window.setBackground', colour)
  consumeKeys = (accelerators: readonly string[]) => this.#do('window.consumeKeys', accelerators)
  setPageScript = (source: string) => this.#do('window.setPageScript', source)
  beginMove = () => this.#do('window.beginMove')
  say = (text: string) => this.#do('window.say', text)

  loadUrl(url: string): Promise<void> {
    this.isLoading = !this.isDestroyed
    return this.#do('window.load', url)
  }

  loadFile(path: string, fragment?: string): Promise<void> {
    const url = pathToFileURL(path)
    if (fragment) url.hash = fragment
    return this.loadUrl(url.href)
  }

  async evaluate(script: string): Promise<unknown> {
    if (this.isDestroyed) throw new Error(CLOSED)
    const json = await this.#ask('window.evaluate', script)
    return json === null ? undefined : JSON.parse(json)
  }

  async capturePage(): Promise<Uint8Array> {
    if (this.isDestroyed) throw new Error(CLOSED)
    return this.#ask('window.capturePage')
  }

  /** The window manager's or the user's doing; our own moves are mirrored already. */
  moved(bounds: Bounds): void {
    if (!this.#moving && !this.#nextBounds) this.bounds = bounds
  }

  loading(loading: boolean): void {
    this.isLoading = loading
    if (!loading) this.emit('page-loaded')
  }

  lose(gone: PageGone): void {
    this.isCrashed = true
    this.emit('page-gone', gone)
  }
}

export class LinuxWindows extends Emitter<{ 'window-created': [window: DesktopWindow] }> implements Windows {
  readonly #windows = new Map<number, LinuxWindow>()
  #lastId = 0
  #rules: PageRules | undefined

  constructor(readonly helper: HelperProcess) {
    super()
    helper.onRestart(() => this.#rules && this.setPageRules(this.#rules))
    const at = (id: number) => this.#windows.get(id)
    helper.serve({
      'window.popup-created': (id, kind, bounds) => void this.#add(id, kind, bounds),
      'window.bounds': (id, bounds) => at(id)?.moved(bounds),
      'window.loading': (id, loading) => at(id)?.loading(loading),
      'window.ready-to-show': (id) => at(id)?.emit('ready-to-show'),
      'window.closed': (id) => at(id)?.end(),
      'window.page-gone': (id, gone) => at(id)?.lose(gone),
      'window.key': (id, accelerator) => at(id)?.emit('key', accelerator),
      'window.link-refused': (id, url) => at(id)?.emit('link-refused', url),
    })
  }

  get all(): readonly LinuxWindow[] {
    return [...this.#windows.values()]
  }

  find(id: number | null): LinuxWindow | undefined {
    return id === null ? undefined : this.#windows.get(id)
  }

  create<Kind extends keyof WindowOptions>(kind: Kind, options: WindowOptions[Kind]): LinuxWindow {
    const id = ++this.#lastId
    const bounds = 'bounds' in options ? options.bounds : { x: 0, y: 0, width: options.width, height: options.height }
    this.helper.ask('window.create', id, kind, options).catch((error: Error) => {
      console.error(`[desktop] a window could not be made: ${error.message}`)
    })
    return this.#add(id, kind, bounds)
  }

  #add(id: number, kind: DesktopWindowKind, bounds: Bounds): LinuxWindow {
    const window = new LinuxWindow(id, kind, { ...bounds }, this.helper)
    this.#windows.set(id, window)
    window.on('closed', () => this.#windows.delete(id))
    this.emit('window-created', window)
    return window
  }

  setPageRules(rules: PageRules): void {
    this.#rules = rules
    void this.helper.ask('window.setRules', rules)
  }

  /** The helper is gone, and with it every window and its page. */
  loseAll(): void {
    for (const window of this.all) {
      window.lose({ reason: 'crashed', exitCode: 1 })
      window.end()
    }
  }
}
