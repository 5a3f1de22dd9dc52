import Gdk from 'gi://Gdk?version=3.0'
import Gio from 'gi://Gio?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { FocusWindow } from './focus-window.ts'
import { findLayers } from './layers.ts'
import { ClipboardOwner, type Offer } from './selection.ts'

/** What stands in the first line of what the keeper reads; the contents follow it. */
export type Kept = { target: string; length: number }[]

function readKept(): Offer[] {
  const input = Gio.DataInputStream.new(Gio.File.new_for_path('/dev/stdin').read(null))
  const kept = JSON.parse(input.read_line_utf8(null)[0] ?? '') as Kept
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
  return kept.map(({ target, length }) => ({ target, bytes: read(length) }))
}

function own(widget: Gtk.Widget, contents: readonly Offer[]): void {
  new ClipboardOwner(widget).own(contents, Gdk.CURRENT_TIME)
  widget.connect('selection-clear-event', () => {
    Gtk.main_quit()
    return false
  })
}

/** A process of its own that offers what the program had on the clipboard, until something else is copied. */
function keep(): void {
  const focus = findLayers() && new FocusWindow()
  print('ready')
  const contents = readKept()
  if (focus) void focus.withKeyboard(() => own(focus.frame, contents))
  else own(new Gtk.Invisible(), contents)
  Gtk.main()
}

if (Gtk.init_check(null)[0]) keep()
