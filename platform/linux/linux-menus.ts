import { Emitter } from '../events.ts'
import type { Menus, MenuTemplate } from '../menus.ts'
import type { Point } from '../screen.ts'
import type { DesktopWindow } from '../windows.ts'
import type { HelperProcess } from './helper-process.ts'
import type { WireMenuEntry } from './protocol.ts'

/** Picks from menus that were replaced meanwhile still count, but not for ever. */
const REMEMBERED_PICKS = 2000

export class LinuxMenus extends Emitter<{ 'tray-double-click': [] }> implements Menus {
  readonly #picks = new Map<number, () => void>()
  #lastId = 0
  #tray: { icon: string; tooltip: string; menu: MenuTemplate } | undefined

  constructor(readonly helper: HelperProcess) {
    super()
    helper.serve({ 'menus.picked': (id) => this.#picks.get(id)?.() })
    helper.onRestart(() => {
      if (!this.#tray) return
      void this.#showTray()
      void this.setTrayMenu(this.#tray.menu)
    })
  }

  #number(template: MenuTemplate): WireMenuEntry[] {
    return template.map((entry) => {
      if (entry === 'separator') return {}
      const { label, enabled } = entry
      if ('submenu' in entry) return { label, enabled, submenu: this.#number(entry.submenu) }
      const id = ++this.#lastId
      if (entry.pick) this.#picks.set(id, entry.pick)
      this.#picks.delete(id - REMEMBERED_PICKS)
      return { label, enabled, accelerator: entry.accelerator, id }
    })
  }

  hasTray(): Promise<boolean> {
    return this.helper.ask('menus.hasTray')
  }

  createTray(icon: string): Promise<void> {
    this.#tray = { icon, tooltip: 'Vellumate', menu: [] }
    return this.#showTray()
  }

  async #showTray(): Promise<void> {
    if (this.#tray) await this.helper.ask('menus.showTray', this.#tray.icon, this.#tray.tooltip)
  }

  setTrayIcon = (icon: string) => this.#changeTray({ icon })
  setTrayTooltip = (tooltip: string) => this.#changeTray({ tooltip })

  /** Asked after every copy, and mostly for what is there already. */
  async #changeTray(change: { icon?: string; tooltip?: string }): Promise<void> {
    const shown = this.#tray
    if (!shown) return
    const { icon, tooltip } = shown
    Object.assign(shown, change)
    if (icon !== shown.icon || tooltip !== shown.tooltip) await this.#showTray()
  }

  setTrayMenu(menu: MenuTemplate): Promise<void> {
    if (!this.#tray) return Promise.resolve()
    this.#tray.menu = menu
    return this.helper.ask('menus.setTrayMenu', this.#number(menu))
  }

  destroyTray(): Promise<void> {
    this.#tray = undefined
    return this.helper.ask('menus.destroyTray')
  }

  async setTrayTitle(): Promise<void> {}

  popup(template: MenuTemplate, window?: DesktopWindow, place?: Point): Promise<void> {
    return this.helper.ask('menus.popup', this.#number(template), window?.id ?? null, place ?? null)
  }
}
