import Gio from 'gi://Gio?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { ask } from './ask-tool.ts'
import { FocusWindow } from './focus-window.ts'
import { findLayers } from './layers.ts'
import { ClipboardOwner, type Offer } from './selection.ts'

/** What stands in the first line of what the keeper reads; the contents follow it. */
export interface Kept {
  offers: { target: string; length: number }[]
  /** When the clipboard was left: what another program has copied since stays. */
  time: number
}

function readKept(): { contents: Offer[]; time: number } {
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
  return { contents: offers.map(({ target, length }) => ({ target, bytes: read(length) })), time }
}

function endWhenReplaced(widget: Gtk.Widget): void {
  widget.connect('selection-clear-event', () => {
    Gtk.main_quit()
    return false
  })
}

/** The program takes this long to end, and its copy with it. */
const LEFT_MS = 2000
const LOOK_AGAIN_MS = 20

/** Wayland tells no times: only an empty clipboard shows that nobody has copied since, and that no manager kept the copy. */
async function isClipboardEmpty(): Promise<boolean> {
  for (const end = Date.now() + LEFT_MS; Date.now() < end;) {
    if (!(await ask('wl-paste', '--list-types'))) return true
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))
  }
  return false
}

async function keepUnderWayland(contents: readonly Offer[]): Promise<void> {
  if (!(await isClipboardEmpty())) return Gtk.main_quit()
  const focus = new FocusWindow()
  endWhenReplaced(focus.frame)
  await focus.withKeyboard(() => new ClipboardOwner(focus.frame).own(contents, 0))
}

/** A process of its own that offers what the program had on the clipboard, until something else is copied. */
function keep(): void {
  const { contents, time } = readKept()
  if (findLayers()) void keepUnderWayland(contents)
  else {
    const widget = new Gtk.Invisible()
    endWhenReplaced(widget)
    new ClipboardOwner(widget).own(contents, time)
  }
  Gtk.main()
}

if (Gtk.init_check(null)[0]) keep()
