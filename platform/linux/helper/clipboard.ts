import Gdk from 'gi://Gdk?version=3.0'
import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { advertisedFormats, formatsToRead } from '../../clipboard-formats.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { core, tidyUp } from './core.ts'
import { serverTime } from './screen.ts'

const OWNER_SILENT_MS = 2000
/** A clipboard that changes while it is read is read again, but only for so long. */
const RETRY_MS = 1000

const atom = (name: string) => Gdk.Atom.intern(name, false)
const SELECTION = atom('CLIPBOARD')

// Reading

interface Contents {
  serial: number
  formats: string[]
  targets: string[]
  bytes: Map<string, Uint8Array>
}

let serial = 0
let contents: Contents = { serial: -1, formats: [], targets: [], bytes: new Map() }
let clipboard: Gtk.Clipboard
const changeWaiters = new Set<() => void>()

export function watchClipboard(): void {
  clipboard = Gtk.Clipboard.get(SELECTION)
  clipboard.connect('owner-change', () => {
    serial++
    core.tell('clipboard.changed', serial)
    for (const done of changeWaiters) done()
    changeWaiters.clear()
  })
}

/** Nothing when the owner is silent. */
function ask<Answer>(target: string, read: (data: Gtk.SelectionData) => Answer): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(undefined), OWNER_SILENT_MS)
    clipboard.request_contents(atom(target), (_clipboard, data) => {
      clearTimeout(timer)
      tidyUp(Math.max(0, data.get_length()))
      resolve(data.get_length() < 0 ? undefined : read(data))
    })
  })
}

const nameOf = (target: Gdk.Atom | string) => (typeof target === 'string' ? target : target.name())

async function readTargets(): Promise<string[]> {
  const targets = await ask('TARGETS', (data) => {
    const [found, atoms] = data.get_targets()
    return found ? (atoms as unknown as (Gdk.Atom | string)[]).map((one) => nameOf(one) ?? '') : []
  })
  return targets ?? []
}

/** By preference: the first two are surely UTF-8. */
const TEXT_TARGETS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'TEXT', 'STRING']

const withoutEndMark = (bytes: Uint8Array) => {
  let end = bytes.length
  while (end > 0 && bytes[end - 1] === 0) end--
  return bytes.subarray(0, end)
}

const isUtf16 = (bytes: Uint8Array) => bytes[0] === 0xff && bytes[1] === 0xfe

async function readFormat(format: string, targets: readonly string[]): Promise<Uint8Array> {
  const isText = format === 'text/plain'
  const target = isText ? (TEXT_TARGETS.find((one) => targets.includes(one)) ?? format) : format
  const bytes = await ask(target, (data) =>
    // Older text is in the X server's own encodings, which GTK knows.
    target === 'STRING' || target === 'TEXT' ? new TextEncoder().encode(data.get_text() ?? '') : data.get_data(),
  )
  if (!bytes) return new Uint8Array()
  if (format === 'text/html' && isUtf16(bytes))
    return new TextEncoder().encode(new TextDecoder('utf-16le').decode(bytes.subarray(2)))
  return isText || format === 'text/html' ? withoutEndMark(bytes) : bytes
}

async function readContents(): Promise<Contents> {
  const now = serial
  const targets = await readTargets()
  const formats = advertisedFormats(targets)
  const wanted = formatsToRead(formats)
  const read = await Promise.all(wanted.map((format) => readFormat(format, targets)))
  return { serial: now, formats, targets, bytes: new Map(wanted.map((format, index) => [format, read[index]!])) }
}

let reading: Promise<Contents> | undefined

async function currentContents(): Promise<Contents> {
  const giveUp = Date.now() + RETRY_MS
  while (contents.serial !== serial) {
    reading ??= readContents().finally(() => (reading = undefined))
    contents = await reading
    if (Date.now() > giveUp) break
  }
  return contents
}

function digest(bytes: Uint8Array): { length: number; sha1: string } {
  const sha1 = GLib.compute_checksum_for_bytes(GLib.ChecksumType.SHA1, new GLib.Bytes(bytes))
  return { length: bytes.length, sha1: sha1 ?? '' }
}

// Writing

const TEXT_OFFERS = ['text/plain;charset=utf-8', 'text/plain', 'UTF8_STRING', 'STRING', 'TEXT']

let owner: Gtk.Invisible | undefined
/** What we offer, in the order of the numbers that GTK asks by. */
let offered: { target: string; bytes: Uint8Array }[] = []

function makeOwner(): Gtk.Invisible {
  const widget = new Gtk.Invisible()
  widget.connect('selection-get', (_widget, data, info) => {
    const offer = offered[info]
    if (!offer) return
    if (offer.target === 'STRING' || offer.target === 'TEXT') data.set_text(new TextDecoder().decode(offer.bytes), -1)
    else data.set(atom(offer.target), 8, offer.bytes)
  })
  widget.connect('selection-clear-event', () => {
    offered = []
    return false
  })
  return widget
}

function write(flavours: readonly [format: string, bytes: Uint8Array][]): Promise<number> {
  owner ??= makeOwner()
  offered = flavours.flatMap(([format, bytes]) =>
    (format === 'text/plain' ? TEXT_OFFERS : [format]).map((target) => ({ target, bytes })),
  )
  Gtk.selection_clear_targets(owner, SELECTION)
  for (const [info, { target }] of offered.entries()) Gtk.selection_add_target(owner, SELECTION, atom(target), info)
  const changed = new Promise<void>((resolve) => changeWaiters.add(resolve))
  if (!Gtk.selection_owner_set(owner, SELECTION, serverTime())) throw new Error('The clipboard could not be taken')
  return changed.then(() => {
    // The program reads back what it writes; what we own needs no way through the X server.
    const targets = offered.map(({ target }) => target)
    const isOurs = Gdk.selection_owner_get(SELECTION) === owner!.get_window()
    if (isOurs) contents = { serial, targets, formats: advertisedFormats(targets), bytes: new Map(flavours) }
    return serial
  })
}

const MANAGER_MS = 300

/** What we offer ends with this process: the desktop's clipboard manager may take it, else xclip keeps the text. */
export function leaveClipboard(): Promise<void> {
  const text = offered.find(({ target }) => target === 'UTF8_STRING')
  if (!owner || offered.length === 0) return Promise.resolve()
  return new Promise((resolve) => {
    const timer = setTimeout(() => finish(false), MANAGER_MS)
    const finish = (taken: boolean) => {
      clearTimeout(timer)
      if (!taken && text) keepWithXclip(text.bytes)
      resolve()
    }
    owner!.connect('selection-received', (_widget, data) => finish(data.get_length() >= 0))
    Gtk.selection_convert(owner!, atom('CLIPBOARD_MANAGER'), atom('SAVE_TARGETS'), serverTime())
  })
}

function keepWithXclip(text: Uint8Array): void {
  try {
    const { STDIN_PIPE, STDOUT_SILENCE, STDERR_SILENCE } = Gio.SubprocessFlags
    const command = ['xclip', '-selection', 'clipboard', '-t', 'UTF8_STRING']
    const input = Gio.Subprocess.new(command, STDIN_PIPE | STDOUT_SILENCE | STDERR_SILENCE).get_stdin_pipe()!
    input.write_all(text, null)
    input.close(null)
  } catch {
    // Without xclip the text is gone with us, as with any program.
  }
}

export const clipboardOperations = {
  'clipboard.snapshot': async () => {
    const { serial: of, formats, bytes } = await currentContents()
    // Others may have been loaded meanwhile; the same clipboard has to look the same each time.
    const read = formatsToRead(formats).filter((format) => bytes.get(format)?.length)
    return {
      serial: of,
      formats,
      digests: Object.fromEntries(read.map((format) => [format, digest(bytes.get(format)!)])),
    }
  },
  'clipboard.load': async (wanted, formats) => {
    const { serial: of, targets, bytes } = contents
    if (wanted !== of || wanted !== serial) return null
    const loaded = await Promise.all(
      formats.map(async (format) => {
        const known = bytes.get(format) ?? (await readFormat(format, targets))
        bytes.set(format, known)
        return known
      }),
    )
    return wanted === serial ? loaded : null
  },
  'clipboard.write': write,
} satisfies Served<HelperOperations>
