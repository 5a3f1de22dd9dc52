import Gio from 'gi://Gio?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { hasLayers } from './layers.ts'
import { serverTime } from './screen.ts'
import { ClipboardOwner, SELECTED, type Offer } from './selection.ts'

Gio._promisify(Gio.Subprocess.prototype, 'communicate_async')

const isPicture = ({ target }: Offer) => target.startsWith('image/')
const isFileList = ({ target }: Offer) => target === 'text/uri-list'

/**
 * The desktop lets this tool select without a window, which hands the text out until something else is selected. Without
 * a text nothing is selected any more: a terminal would paste it in the place of a picture.
 */
async function selectByTool(text: Offer | undefined): Promise<void> {
  const { STDIN_PIPE, STDOUT_SILENCE, STDERR_SILENCE } = Gio.SubprocessFlags
  const command = ['wl-copy', '--primary', ...(text ? ['--type', 'text/plain;charset=utf-8'] : ['--clear'])]
  const tool = Gio.Subprocess.new(command, STDIN_PIPE | STDOUT_SILENCE | STDERR_SILENCE)
  // It answers for a text in a process of its own, and ends as soon as that is ready.
  await tool.communicate_async(text?.bytes ?? new Uint8Array(), null)
}

let owner: ClipboardOwner | undefined

/** Makes the text among what we offer the selected one. Returns whether that says it all: no file and no picture is there. */
export async function selectText(offers: readonly Offer[], textTargets: readonly string[]): Promise<boolean> {
  const texts = offers.filter(({ target }) => textTargets.includes(target))
  if (!hasLayers()) {
    owner ??= new ClipboardOwner(new Gtk.Invisible(), SELECTED)
    owner.own(texts, serverTime())
  } else await selectByTool(texts[0])
  return texts.length > 0 && !offers.some((offer) => isPicture(offer) || isFileList(offer))
}
