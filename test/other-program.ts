import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'

/**
 * A GTK program with a window of its own that copies and pastes what it is told, in any flavours. GJS cannot call the
 * usual function for several flavours, so it owns the selection by hand.
 */
const SOURCE = `
imports.gi.versions.Gtk = '3.0'
const { Gdk, Gio, GLib, Gtk } = imports.gi
Gtk.init(null)
const SELECTION = Gdk.Atom.intern('CLIPBOARD', false)
const window = new Gtk.Window({ title: 'Another program' })
let offered = []
let isFetched = false
let whenFetched
window.connect('selection-get', (_, data, info) => {
  const { target, bytes } = offered[info]
  data.set(Gdk.Atom.intern(target, false), 8, bytes)
  isFetched = true
  whenFetched?.()
})
// Left alone, GJS collects garbage piece by piece, and between the pieces drops callbacks: it would hear no more commands.
const answer = (value) => { print(JSON.stringify(value)); imports.system.gc() }
const commands = {
  copy(flavours) {
    isFetched = false
    whenFetched = undefined
    offered = Object.entries(flavours).map(([target, text]) => ({ target, bytes: GLib.base64_decode(text) }))
    Gtk.selection_clear_targets(window, SELECTION)
    offered.forEach(({ target }, info) =>
      Gtk.selection_add_target(window, SELECTION, Gdk.Atom.intern(target, false), info))
    answer(Gtk.selection_owner_set(window, SELECTION, Gdk.CURRENT_TIME))
  },
  fetched() {
    if (isFetched) answer(true)
    else whenFetched = () => { whenFetched = undefined; answer(true) }
  },
  paste(target) {
    Gtk.Clipboard.get(SELECTION).request_contents(Gdk.Atom.intern(target, false), (_, data) =>
      answer(data.get_length() < 0 ? null : GLib.base64_encode(data.get_data())))
  },
}
const input = new Gio.DataInputStream({ base_stream: new Gio.UnixInputStream({ fd: 0 }) })
const listen = () => input.read_line_async(0, null, (_, result) => {
  const [line] = input.read_line_finish_utf8(result)
  if (line === null) return Gtk.main_quit()
  const [name, argument] = JSON.parse(line)
  commands[name](argument)
  listen()
})
window.connect('focus-in-event', () => { if (!window.ready) { window.ready = true; answer('ready') } })
window.show_all()
listen()
Gtk.main()`

export class OtherProgram {
  readonly #process = spawn('gjs', ['-c', SOURCE], { stdio: ['pipe', 'pipe', 'inherit'] })
  readonly #answers = createInterface({ input: this.#process.stdout })[Symbol.asyncIterator]()

  /** Opens it on the display of the environment. Resolves when its window is in front. */
  static async open(): Promise<OtherProgram> {
    const program = new OtherProgram()
    await program.#answer()
    return program
  }

  end(): void {
    this.#process.kill()
  }

  async #answer(): Promise<unknown> {
    const { value, done } = await this.#answers.next()
    if (done) throw new Error('The other program has ended')
    return JSON.parse(value)
  }

  async #ask(name: string, argument: unknown): Promise<unknown> {
    this.#process.stdin.write(`${JSON.stringify([name, argument])}\n`)
    return this.#answer()
  }

  /** Copies, by the names that X11 programs use: "UTF8_STRING" for text. */
  async copy(flavours: Readonly<Record<string, string | Buffer>>): Promise<void> {
    const encoded = Object.entries(flavours).map(([target, bytes]) => [target, Buffer.from(bytes).toString('base64')])
    if (!(await this.#ask('copy', Object.fromEntries(encoded)))) throw new Error('The clipboard could not be taken')
  }

  /** Resolves when some program has fetched what was copied last. */
  async fetched(): Promise<void> {
    await this.#ask('fetched', null)
  }

  /** What it gets of one flavour; null when that is not offered. */
  async paste(target: string): Promise<Buffer | null> {
    const encoded = await this.#ask('paste', target)
    return typeof encoded === 'string' ? Buffer.from(encoded, 'base64') : null
  }
}
