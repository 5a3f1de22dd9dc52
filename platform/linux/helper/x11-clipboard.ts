import type Gdk from 'gi://Gdk?version=3.0'
import Gtk from 'gi://Gtk?version=3.0'
import { tidyUp } from './core.ts'
import { atom, CLIPBOARD, contentLimit, type CopyReader, OWNER_SILENT_MS } from './selection.ts'

/** In the X server's own encodings, which GTK knows. */
const OLD_TEXTS = ['STRING', 'TEXT', 'COMPOUND_TEXT']

const nameOf = (target: Gdk.Atom | string) => (typeof target === 'string' ? target : target.name())

export class X11CopyReader implements CopyReader {
  readonly #clipboard = Gtk.Clipboard.get(CLIPBOARD)
  /** Ends all that is asked of an owner. */
  readonly #giveUp = new Set<() => void>()

  watch(changed: () => void): void {
    this.#clipboard.connect('owner-change', () => {
      // The former owner may go on drawing its picture for a minute; nobody wants it any more.
      for (const end of this.#giveUp) end()
      changed()
    })
  }

  #ask<Answer>(target: string, limit: number, read: (data: Gtk.SelectionData) => Answer): Promise<Answer | undefined> {
    return new Promise((resolve) => {
      const finish = (answer?: Answer) => {
        clearTimeout(timer)
        this.#giveUp.delete(finish)
        resolve(answer)
      }
      const timer = setTimeout(finish, limit)
      this.#giveUp.add(finish)
      this.#clipboard.request_contents(atom(target), (_clipboard, data) => {
        tidyUp(Math.max(0, data.get_length()))
        if (this.#giveUp.has(finish)) finish(data.get_length() < 0 ? undefined : read(data))
      })
    })
  }

  async targets(): Promise<string[]> {
    const targets = await this.#ask('TARGETS', OWNER_SILENT_MS, (data) => {
      const [found, atoms] = data.get_targets()
      return found ? (atoms as unknown as (Gdk.Atom | string)[]).map((one) => nameOf(one) ?? '') : []
    })
    return targets ?? []
  }

  read(target: string): Promise<Uint8Array | undefined> {
    return this.#ask(target, contentLimit(target), (data) =>
      OLD_TEXTS.includes(target) ? new TextEncoder().encode(data.get_text() ?? '') : data.get_data(),
    )
  }
}
