import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import { gc } from 'system'
import type { CoreOperations, HelperOperations } from '../protocol.ts'
import { Wire } from '../wire.ts'

Gio._promisify(Gio.InputStream.prototype, 'read_bytes_async')
Gio._promisify(Gio.OutputStream.prototype, 'write_bytes_async')

const READ_BYTES = 1 << 16
/** About what a socket takes at once; each write copies its bytes. */
const WRITE_BYTES = 1 << 18
/** Small parts of a message travel together. */
const JOIN_BYTES = 1 << 16

const connection = Gio.Socket.new_from_fd(3).connection_factory_create_connection()

const waiting: Uint8Array[] = []
let writing = false

async function writeWaiting(): Promise<void> {
  if (writing) return
  writing = true
  const output = connection.get_output_stream()
  while (waiting.length > 0) {
    const bytes = waiting.shift()!
    for (let place = 0; place < bytes.length;) {
      const next = new GLib.Bytes(bytes.subarray(place, place + WRITE_BYTES))
      place += await output.write_bytes_async(next, GLib.PRIORITY_DEFAULT, null)
    }
  }
  writing = false
}

function join(parts: Uint8Array[]): Uint8Array[] {
  const size = parts.reduce((sum, part) => sum + part.length, 0)
  if (size > JOIN_BYTES) return parts
  const all = new Uint8Array(size)
  let place = 0
  for (const part of parts) {
    all.set(part, place)
    place += part.length
  }
  return [all]
}

/** What one call leaves behind, roughly. */
const CALL_BYTES = 4096
const QUIET_MS = 2000
const WORTH_IT_BYTES = 1 << 20
/** Collected also in use: what more of it takes lies in pieces afterwards, which the system never gets back. */
const TOO_MUCH_BYTES = 1 << 21
let garbage = 0
let lastUse = 0

let isWaiting = false

function collectGarbage(): void {
  garbage = 0
  gc()
}

/** Waits until nobody has asked for anything for a while. */
function collectWhenQuiet(): void {
  isWaiting = true
  GLib.timeout_add(GLib.PRIORITY_LOW, QUIET_MS, () => {
    if (Date.now() - lastUse < QUIET_MS) return GLib.SOURCE_CONTINUE
    isWaiting = false
    collectGarbage()
    return GLib.SOURCE_REMOVE
  })
}

/**
 * Collects garbage all at once, in quiet moments if it can wait. Left alone, GJS collects piece by piece, and between
 * the pieces drops every callback that GTK and GIO make: one lost read, and this process is deaf for good.
 */
export function tidyUp(bytes: number): void {
  garbage += bytes + CALL_BYTES
  lastUse = Date.now()
  if (garbage > TOO_MUCH_BYTES) collectGarbage()
  else if (garbage > WORTH_IT_BYTES && !isWaiting) collectWhenQuiet()
}

/** The program that this process works for. */
export const core = new Wire<CoreOperations, HelperOperations>((parts) => {
  waiting.push(...join(parts))
  tidyUp(parts.reduce((sum, part) => sum + part.length, 0))
  // A core that is gone reads nothing; `listen` notices that and ends this process.
  writeWaiting().catch(() => {})
})

/** Carries out what the core asks, until it is gone. */
export async function listen(): Promise<void> {
  const input = connection.get_input_stream()
  try {
    for (;;) {
      const bytes = await input.read_bytes_async(READ_BYTES, GLib.PRIORITY_DEFAULT, null)
      // Asking the bytes themselves for their size would leak them: a fault of GJS.
      const piece = bytes.toArray()
      if (piece.length === 0) return
      core.receive(piece)
      tidyUp(piece.length)
    }
  } catch {
    // The connection broke: the core is gone anyway.
  }
}
