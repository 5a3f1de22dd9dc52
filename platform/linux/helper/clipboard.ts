import Gdk from 'gi://Gdk?version=3.0'
import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Gtk from 'gi://Gtk?version=3.0'
import { advertisedFormats, formatsToRead, isFromManager, isHandedOut } from '../../clipboard-formats.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import type { Kept } from './clipboard-keeper.ts'
import { core } from './core.ts'
import { FocusWindow } from './focus-window.ts'
import { hasLayers } from './layers.ts'
import { isPlasma } from './portal.ts'
import { isWayland, serverTime } from './screen.ts'
import { atom, ClipboardOwner, fetches, type CopyReader, type Offer } from './selection.ts'
import { selectText } from './selected-text.ts'
import { WaylandCopyReader } from './wayland-clipboard.ts'
import { X11CopyReader } from './x11-clipboard.ts'
import { xServer } from './x-server.ts'

/** A clipboard that changes while it is read is read again, but only for so long. */
const RETRY_MS = 1000

// Reading

interface Contents {
  serial: number
  formats: string[]
  targets: string[]
  bytes: Map<string, Uint8Array>
}

let serial = 0
let contents: Contents = { serial: -1, formats: [], targets: [], bytes: new Map() }
let reader: CopyReader
const changeWaiters = new Set<() => void>()

/**
 * Copies that were replaced lately, oldest first: on a busy machine the core comes too late for quick ones, and asks for
 * them here. Such copies are short.
 */
let replaced: (Contents & { until: number })[] = []
const REPLACED_MS = 5000
const REPLACED_COUNT = 50
const REPLACED_BYTES = 100_000
/** Programs put a copy on the clipboard in two or three steps: the last one counts. */
const SETTLE_MS = 10
let readSoon: ReturnType<typeof setTimeout> | null = null
let ownSerial = -1

/** Counts the copies that the clipboard has held: another number means another copy. */
export const clipboardSerial = () => serial

function keepReplaced(copy: Contents): void {
  const now = Date.now()
  replaced = replaced.filter(({ until }) => until > now).slice(1 - REPLACED_COUNT)
  const length = [...copy.bytes.values()].reduce((sum, bytes) => sum + bytes.length, 0)
  if (copy.serial !== ownSerial && length <= REPLACED_BYTES) replaced.push({ ...copy, until: now + REPLACED_MS })
}

/** Wayland tells of a copy of ours that takes the place of another one twice: the old one goes first. */
function isToldTwice(): boolean {
  if (!hasLayers() || isHeardAtServer || serial !== ownSerial || changeWaiters.size > 0) return false
  // It may have yet to hear that another program has copied.
  Gdk.Display.get_default()!.sync()
  return owner?.isOwner ?? false
}

export function watchClipboard(): void {
  reader = hasLayers() ? new WaylandCopyReader() : new X11CopyReader()
  reader.watch(() => {
    if (isToldTwice()) return
    if (contents.serial === serial) keepReplaced(contents)
    if (readSoon) clearTimeout(readSoon)
    // Under Wayland each reading starts a tool.
    if (!hasLayers()) readSoon = setTimeout(() => void currentContents().catch(() => {}), SETTLE_MS)
    serial++
    core.tell('clipboard.changed', serial)
    for (const done of changeWaiters) done()
    changeWaiters.clear()
  })
}

/** By preference: the first two are surely UTF-8. */
const TEXT_TARGETS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'TEXT', 'COMPOUND_TEXT', 'STRING']

const withoutEndMark = (bytes: Uint8Array) => {
  let end = bytes.length
  while (end > 0 && bytes[end - 1] === 0) end--
  return bytes.subarray(0, end)
}

const isUtf16 = (bytes: Uint8Array) => bytes[0] === 0xff && bytes[1] === 0xfe

async function readFormat(format: string, targets: readonly string[]): Promise<Uint8Array> {
  const isText = format === 'text/plain'
  const target = isText ? (TEXT_TARGETS.find((one) => targets.includes(one)) ?? format) : format
  const bytes = await reader.read(target)
  if (!bytes) return new Uint8Array()
  if (format === 'text/html' && isUtf16(bytes))
    return new TextEncoder().encode(new TextDecoder('utf-16le').decode(bytes.subarray(2)))
  return isText || format === 'text/html' ? withoutEndMark(bytes) : bytes
}

async function readContents(): Promise<Contents> {
  const now = serial
  const targets = await reader.targets()
  const formats = advertisedFormats(targets)
  const wanted = formatsToRead(formats)
  const read = await Promise.all(wanted.map((format) => readFormat(format, targets)))
  const copy = { serial: now, formats, targets, bytes: new Map(wanted.map((format, index) => [format, read[index]!])) }
  // Its owner handed out all of it before the next copy came.
  if (serial > now && read.length > 0 && read.every(({ length }) => length > 0)) keepReplaced(copy)
  return copy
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

// Writing

const TEXT_OFFERS = ['text/plain;charset=utf-8', 'text/plain', 'UTF8_STRING', 'STRING', 'TEXT']

let owner: ClipboardOwner | undefined
let focus: FocusWindow | undefined

/** Plasma hears of copies at its X server, which takes the keyboard from nobody. Older versions do so only at times. */
let isHeardAtServer = isPlasma
const HEARD_MS = 200
const READ_FIRST_MS = 200

function ownerAtServer(): ClipboardOwner | undefined {
  const screen = xServer()
  return screen && new ClipboardOwner(new Gtk.Invisible({ screen }))
}

async function takeClipboard(offers: readonly Offer[]): Promise<void> {
  if (!hasLayers()) {
    owner ??= new ClipboardOwner(new Gtk.Invisible())
    owner.own(offers, serverTime())
  } else if (isHeardAtServer && (owner ??= ownerAtServer())) owner.own(offers, Gdk.CURRENT_TIME)
  else {
    isHeardAtServer = false
    focus ??= new FocusWindow()
    owner ??= new ClipboardOwner(focus.frame)
    await focus.withKeyboard(() => owner!.own(offers, Gdk.CURRENT_TIME))
  }
}

async function write(flavours: readonly [format: string, bytes: Uint8Array][]): Promise<number> {
  const offers = flavours.flatMap(([format, bytes]) =>
    (format === 'text/plain' ? TEXT_OFFERS : [format]).map((target) => ({ target, bytes })),
  )
  // The user may have copied something a moment ago: the program has yet to look at it.
  await Promise.race([currentContents(), new Promise((end) => setTimeout(end, READ_FIRST_MS))]).catch(() => {})
  const changed = new Promise<void>((resolve) => changeWaiters.add(resolve))
  await takeClipboard(offers)
  if (hasLayers() && isHeardAtServer) {
    const isHeard = await Promise.race([
      changed.then(() => true),
      new Promise((end) => setTimeout(end, HEARD_MS, false)),
    ])
    if (!isHeard) {
      isHeardAtServer = false
      owner = undefined
      await takeClipboard(offers)
    }
  }
  await changed
  // The program reads back what it writes; what we own needs no way through the system.
  const targets = offers.map(({ target }) => target)
  if (owner!.isOwner) contents = { serial, targets, formats: advertisedFormats(targets), bytes: new Map(flavours) }
  ownSerial = serial
  return serial
}

/** A program that was told to paste and is busy fetches the text late; one without a text field never does. */
const FETCH_MS = 1000
const MANAGER_MS = 300
/** Nobody waits for it: windows and keys are the user's again. */
const KEEPER_MS = 10_000

/** Whether the desktop's clipboard manager takes what we offer. */
function isTakenByManager({ widget }: ClipboardOwner): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, MANAGER_MS, false)
    widget.connect('selection-received', (_widget, data) => {
      clearTimeout(timer)
      resolve(data.get_length() >= 0)
    })
    Gtk.selection_convert(widget, atom('CLIPBOARD_MANAGER'), atom('SAVE_TARGETS'), serverTime())
  })
}

/**
 * What we offer ends with this process: the desktop's clipboard manager may take it, else another process keeps it. We
 * offer it until then: some desktops fill an empty clipboard at once, with its text alone or with an older copy.
 */
export async function leaveClipboard(): Promise<void> {
  // Plasma tells its X server of other programs' copies only while one of that server's windows is in front.
  const isOurs = () => !!owner?.offered.length && (!hasLayers() || serial === ownSerial)
  if (!isOurs() || (!hasLayers() && (await isTakenByManager(owner!)))) return
  const replaced = new Promise<void>((resolve) => changeWaiters.add(resolve))
  const limit = new Promise((end) => setTimeout(end, KEEPER_MS))
  // Without the tool, what we offer is gone with us, as with any program.
  await Promise.race([keepAll(owner!.offered, isOurs).then(() => replaced), replaced, limit]).catch(() => {})
}

const textTool = () =>
  hasLayers()
    ? ['wl-copy', '--type', 'text/plain;charset=utf-8']
    : ['xclip', '-selection', 'clipboard', '-t', 'UTF8_STRING']

/** The tools for texts offer one format; files and pictures need theirs. */
async function keepAll(offers: readonly Offer[], isOurs: () => boolean): Promise<void> {
  const { STDIN_PIPE, STDOUT_PIPE, STDOUT_SILENCE, STDERR_SILENCE } = Gio.SubprocessFlags
  const text = offers.find(({ target }) => target === 'UTF8_STRING')
  if (offers.every(({ target }) => TEXT_OFFERS.includes(target) || target === 'text/html')) {
    if (text) hand(Gio.Subprocess.new(textTool(), STDIN_PIPE | STDOUT_SILENCE | STDERR_SILENCE), text.bytes)
    return
  }
  const [keeperFile] = GLib.filename_from_uri(import.meta.url.replace(/[^/]*$/, 'linux-clipboard-keeper.js'))
  // On GNOME this program is one of the X server's, and so must be the keeper.
  const server = `GDK_BACKEND=${isWayland() ? 'wayland' : 'x11'}`
  const command = ['env', server, 'gjs', '-m', keeperFile]
  const keeper = Gio.Subprocess.new(command, STDIN_PIPE | STDOUT_PIPE | STDERR_SILENCE)
  // It takes the clipboard as soon as it has everything: by then, the user may have copied something else.
  await keeper.get_stdout_pipe()!.read_bytes_async(1, GLib.PRIORITY_DEFAULT, null)
  const sizes: Kept = offers.map(({ target, bytes }) => ({ target, length: bytes.length }))
  const first = new TextEncoder().encode(`${JSON.stringify(sizes)}\n`)
  if (isOurs()) hand(keeper, first, ...offers.map(({ bytes }) => bytes))
  else keeper.force_exit()
}

function hand(keeper: Gio.Subprocess, ...contents: Uint8Array[]): void {
  const input = keeper.get_stdin_pipe()!
  for (const bytes of contents) if (bytes.length > 0) input.write_all(bytes, null)
  input.close(null)
}

export const clipboardOperations = {
  'clipboard.readAhead': async () => {
    await currentContents()
  },
  'clipboard.snapshot': async (after) => {
    if (after !== undefined) replaced = replaced.filter((state) => state.serial > after)
    const earlier = after === undefined ? undefined : replaced.shift()
    const { serial: of, formats, targets, bytes } = earlier ?? (await currentContents())
    const given = formats.filter((format) => bytes.get(format)?.length)
    return {
      serial: of,
      formats,
      isWhole: isHandedOut(formats, given),
      isFromManager: isFromManager(targets),
      ...(earlier && { contents: [...bytes] }),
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
  'clipboard.select': () => selectText(owner?.offered ?? [], TEXT_OFFERS),
  'clipboard.fetches': () => fetches.count,
  'clipboard.fetchedAgain': (before) =>
    new Promise<void>((resolve) => {
      const finish = () => {
        clearTimeout(timer)
        fetches.heard.delete(finish)
        resolve()
      }
      const timer = setTimeout(finish, FETCH_MS)
      if (fetches.count > before) finish()
      else fetches.heard.add(finish)
    }),
} satisfies Served<HelperOperations>
