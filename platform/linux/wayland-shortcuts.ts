import { Emitter } from '../events.ts'
import type { Shortcuts } from '../shortcuts.ts'
import type { HelperProcess } from './helper-process.ts'
import type { LinuxScreen } from './linux-screen.ts'

/** The shortcuts that the desktop lends. */
export class WaylandShortcuts extends Emitter<{ pressed: [accelerator: string, time: number] }> implements Shortcuts {
  /** To be held again by a new helper, each with its purpose. */
  readonly #held = new Map<string, string>()
  #mayAsk = true

  constructor(
    readonly helper: HelperProcess,
    screen: LinuxScreen,
  ) {
    super()
    helper.serve({
      'shortcuts.pressed': (accelerator, time, look) => {
        screen.lastLook = look
        this.emit('pressed', accelerator, time)
      },
    })
    helper.onRestart(async () => {
      await Promise.all([...this.#held].map((held) => this.register(...held)))
      this.settle(this.#mayAsk)
    })
  }

  async register(accelerator: string, purpose = accelerator): Promise<boolean> {
    try {
      const held = await this.helper.ask('shortcuts.register', accelerator, purpose)
      if (held) this.#held.set(accelerator, purpose)
      return held
    } catch {
      return false
    }
  }

  settle(mayAsk: boolean): void {
    this.#mayAsk = mayAsk
    this.helper.ask('shortcuts.settle', mayAsk).catch(() => {}) // A new helper is told again.
  }

  areLent(): Promise<boolean> {
    return this.helper.ask('shortcuts.areLent')
  }

  async unregister(accelerators: readonly string[]): Promise<void> {
    for (const accelerator of accelerators) this.#held.delete(accelerator)
    await this.helper.ask('shortcuts.unregister', accelerators)
  }

  isRegistered(accelerators: readonly string[]): Promise<boolean[]> {
    return this.helper.ask('shortcuts.isRegistered', accelerators)
  }
}
