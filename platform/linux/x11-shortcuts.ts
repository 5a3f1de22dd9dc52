import { Emitter } from '../events.ts'
import type { Shortcuts } from '../shortcuts.ts'
import type { HelperProcess } from './helper-process.ts'
import type { KeyCombination } from './protocol.ts'
import type { X11Keyboard } from './x11-keyboard.ts'

/** A changed layout is told of several times, and the helper hears of it, too. */
const LAYOUT_SETTLES_MS = 200

/** Shortcuts that are taken from the X server; while one is being acted on, it holds all keys. */
export class X11Shortcuts extends Emitter<{ pressed: [accelerator: string, time: number] }> implements Shortcuts {
  readonly #held = new Map<string, KeyCombination>()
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
    if (this.#held.has(accelerator)) return true
    try {
      const [combination] = await this.helper.ask('keyboard.find', [accelerator])
      if (!combination || !(await (await this.#connected()).takeShortcut(accelerator, combination))) return false
      this.#held.set(accelerator, combination)
      return true
    } catch (error) {
      console.warn(`[shortcut] ${accelerator}: ${(error as Error).message}`)
      return false
    }
  }

  /** On another layout the same keys can stand elsewhere. */
  async #followLayout(): Promise<void> {
    const accelerators = [...this.#held.keys()]
    const found = await this.helper.ask('keyboard.find', accelerators).catch(() => [])
    const moved = accelerators.filter((accelerator, at) => {
      const before = this.#held.get(accelerator)
      return found[at] && before && String(found[at].codes) !== String(before.codes)
    })
    await this.unregister(moved)
    await Promise.all(moved.map((accelerator) => this.register(accelerator)))
  }

  settle(): void {}
  areLent = async () => true

  async unregister(accelerators: readonly string[]): Promise<void> {
    const server = await this.#connected()
    for (const accelerator of accelerators) if (this.#held.delete(accelerator)) server.giveShortcutBack(accelerator)
  }

  isRegistered = async (accelerators: readonly string[]) => accelerators.map((one) => this.#held.has(one))
}
