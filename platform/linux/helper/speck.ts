import Gtk from 'gi://Gtk?version=3.0'
import { layOver } from './layers.ts'

const DRAW_LIMIT_MS = 500
/** What was drawn is on its way to the desktop. */
const DRAWN_MS = 10

export const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/** A window of one transparent point, laid over all others for a moment. */
export class Speck {
  readonly frame = new Gtk.Window({ app_paintable: true })
  #drawn = () => {}

  constructor(takesKeyboard: boolean) {
    layOver(this.frame, takesKeyboard)
    const seeThrough = this.frame.get_screen().get_rgba_visual()
    if (seeThrough) this.frame.set_visual(seeThrough)
    this.frame.set_size_request(1, 1)
    this.frame.connect('draw', () => {
      this.#drawn()
      return false
    })
  }

  /** Until the desktop has it on a display. */
  async show(): Promise<void> {
    const drawn = new Promise<void>((resolve) => (this.#drawn = resolve))
    this.frame.show()
    await Promise.race([drawn, wait(DRAW_LIMIT_MS)])
    await wait(DRAWN_MS)
  }
}
