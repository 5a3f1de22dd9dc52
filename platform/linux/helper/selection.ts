import Gdk from 'gi://Gdk?version=3.0'
import Gtk from 'gi://Gtk?version=3.0'

/** One format of what we offer, by the system's name for it. */
export interface Offer {
  target: string
  bytes: Uint8Array
}

/** Hears of copies and reads them, in the way that this kind of desktop has for it. */
export interface CopyReader {
  watch(changed: () => void): void
  /** The names of all formats; empty when the owner is silent. */
  targets(): Promise<string[]>
  read(target: string): Promise<Uint8Array | undefined>
}

/** An owner that does not say what it has is given up. */
export const OWNER_SILENT_MS = 2000
/** Large contents take their time, and some programs draw and pack a picture only once it is asked for. */
const CONTENT_MS = 10_000
const PICTURE_MS = 60_000

export const contentLimit = (target: string) => (target.startsWith('image/') ? PICTURE_MS : CONTENT_MS)

export const atom = (name: string) => Gdk.Atom.intern(name, false)
export const CLIPBOARD = atom('CLIPBOARD')
/** What is marked in some window, which a middle click pastes. */
export const SELECTED = atom('PRIMARY')

/** How often programs have fetched what we offer, and who waits for the next time. */
export const fetches = { count: 0, heard: new Set<() => void>() }

/** Puts contents on the clipboard, or in the place of what is selected, and hands them out while nobody else has copied. */
export class ClipboardOwner {
  /** In the order of the numbers that GTK asks by. */
  offered: readonly Offer[] = []

  constructor(
    readonly widget: Gtk.Widget,
    readonly selection = CLIPBOARD,
  ) {
    widget.connect('selection-get', (_widget, data, info) => {
      const offer = this.offered[info]
      if (!offer) return
      if (offer.target === 'STRING' || offer.target === 'TEXT') data.set_text(new TextDecoder().decode(offer.bytes), -1)
      else data.set(atom(offer.target), 8, offer.bytes)
      fetches.count++
      for (const hear of fetches.heard) hear()
    })
    widget.connect('selection-clear-event', () => {
      this.offered = []
      return false
    })
  }

  get isOwner(): boolean {
    return Gdk.selection_owner_get_for_display(this.widget.get_display(), this.selection) === this.widget.get_window()
  }

  own(offers: readonly Offer[], time: number): void {
    this.offered = offers
    Gtk.selection_clear_targets(this.widget, this.selection)
    // All at once: some desktops take each call for a copy of its own.
    const entries = offers.map(({ target }, info) => Gtk.TargetEntry.new(target, 0, info))
    Gtk.selection_add_targets(this.widget, this.selection, entries)
    if (!Gtk.selection_owner_set(this.widget, this.selection, time)) throw new Error('The clipboard could not be taken')
  }
}
