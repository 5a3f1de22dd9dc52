import { Emitter } from '../events.ts'
import type { ActiveWindow, Screen, ScreenEvents, ScreenLook, ThemeSource } from '../screen.ts'
import type { HelperProcess } from './helper-process.ts'

const NOWHERE = { x: 0, y: 0, width: 0, height: 0 }
const UNKNOWN = { id: 0, bounds: NOWHERE, workArea: NOWHERE }

export class LinuxScreen extends Emitter<ScreenEvents> implements Screen {
  lastLook: ScreenLook = { pointer: { x: 0, y: 0 }, displays: [UNKNOWN], primary: UNKNOWN }
  themeSource: ThemeSource = 'system'
  #systemDark = false

  constructor(readonly helper: HelperProcess) {
    super()
    helper.serve({
      'screen.displays-changed': () => this.emit('displays-changed'),
      'screen.resume': () => this.emit('resume'),
      'screen.lock': () => this.emit('lock'),
      'screen.unlock': () => this.emit('unlock'),
      'screen.system-dark': (dark) => void this.#change(() => (this.#systemDark = dark)),
    })
    helper.onRestart(() => void this.#applyTheme())
  }

  async look(): Promise<ScreenLook> {
    return (this.lastLook = await this.helper.ask('screen.look'))
  }

  async activeWindow(): Promise<ActiveWindow | null> {
    return process.env.WAYLAND_DISPLAY ? this.helper.ask('screen.activeWindow').catch(() => null) : null
  }

  get prefersDark(): boolean {
    return this.themeSource === 'system' ? this.#systemDark : this.themeSource === 'dark'
  }

  setThemeSource(source: ThemeSource): Promise<void> {
    return this.#change(() => (this.themeSource = source))
  }

  /** What the helper found out when it started. */
  begin(look: ScreenLook, systemDark: boolean): Promise<void> {
    this.lastLook = look
    return this.#change(() => (this.#systemDark = systemDark))
  }

  async #change(change: () => void): Promise<void> {
    const before = this.prefersDark
    change()
    if (this.prefersDark === before) return
    this.emit('appearance-changed', this.prefersDark)
    await this.#applyTheme()
  }

  #applyTheme(): Promise<void> {
    return this.helper.ask('screen.setDark', this.prefersDark)
  }
}
