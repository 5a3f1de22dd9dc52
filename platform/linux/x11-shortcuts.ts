import { Emitter } from '../events.ts'
import type { Shortcuts } from '../shortcuts.ts'
import type { HelperProcess } from './helper-process.ts'
import type { X11Keyboard } from './x11-keyboard.ts'

/** A changed layout is told of several times, and the helper hears of it, too. */
const LAYOUT_SETTLES_MS = 200

/** Shortcuts that are taken from the X server; while one is being acted on, it holds all keys. */
export class X11Shortcuts extends Emitter<{ pressed: [accelerator: string, time: number] }> implements Shortcuts {
  #layoutTimer: NodeJS.Timeout | undefined

  constructor(
    readonly helper: HelperProcess,
    readonly server: () => Promise<X11Keyboard>,
  ) {
    super()
  }

  async #connected(): Promise<X11Keyboard> {
    const server = await this.server()
    server.onShortcut = (accelerator, time) => this.emit('pressed', accelerator, time)
    server.onLayout = () => {
      clearTimeout(this.#layoutTimer)
      this.#layoutTimer = setTimeout(() => void this.#followLayout(), LAYOUT_SETTLES_MS).unref()
    }
    return server
  }

  async register(accelerator: string): Promise<boolean> {
    try {
      const server = await this.#connected()
      if (server.shortcuts.has(accelerator)) return true
      const [combination] = await this.helper.ask('keyboard.find', [accelerator])
      return combination ? await server.takeShortcut(accelerator, combination) : false
    } catch (error) {
      console.warn(`[shortcut] ${accelerator}: ${(error as Error).message}`)
      return false
    }
  }

  /** On another layout the same keys can stand elsewhere. */
  async #followLayout(): Promise<void> {
    const held = [...(await this.server()).shortcuts]
    const accelerators = held.map(([accelerator]) => accelerator)
    const found = await this.helper.ask('keyboard.find', accelerators).catch(() => [])
    const moved = accelerators.filter((_accelerator, at) => {
      const codes = found[at]?.codes
      return codes && String(codes) !== String(held[at]![1].codes)
    })
    await this.unregister(moved)
    await Promise.all(moved.map((accelerator) => this.register(accelerator)))
  }

  settle(): void {}
  areLent = async () => true

  async unregister(accelerators: readonly string[]): Promise<void> {
    const server = await this.#connected()
    for (const accelerator of accelerators) server.giveShortcutBack(accelerator)
  }

  async isRegistered(accelerators: readonly string[]): Promise<boolean[]> {
    const { shortcuts } = await this.#connected()
    return accelerators.map((accelerator) => shortcuts.has(accelerator))
  }
}
