import Gio from 'gi://Gio?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { ClipboardOwner } from './selection.ts'

/** What stands in the first line of what the keeper reads; the contents follow it. */
export interface Kept {
  offers: { target: string; length: number }[]
  /** When the clipboard was left: what another program has copied since stays. */
  time: number
}

/** A process of its own that offers what the program had on the clipboard, until something else is copied. */
function keep(): void {
  const input = Gio.DataInputStream.new(Gio.File.new_for_path('/dev/stdin').read(null))
  const { offers, time } = JSON.parse(input.read_line_utf8(null)[0] ?? '') as Kept
  const read = (length: number) => {
    const bytes = new Uint8Array(length)
    for (let place = 0; place < length;) {
      const piece = input.read_bytes(length - place, null).toArray()
      if (piece.length === 0) throw new Error('The program ended before it had handed over the clipboard')
      bytes.set(piece, place)
      place += piece.length
    }
    return bytes
  }
  const contents = offers.map(({ target, length }) => ({ target, bytes: read(length) }))
  const widget = new Gtk.Invisible()
  widget.connect('selection-clear-event', () => {
    Gtk.main_quit()
    return false
  })
  new ClipboardOwner(widget).own(contents, time)
  Gtk.main()
}

if (Gtk.init_check(null)[0]) keep()
