import type { EventSource } from './events.ts'

/**
 * One state of the clipboard. Names are there at once; contents only for the formats given to `load`, everything else
 * reads as empty.
 */
export interface ClipboardSnapshot {
  readonly serial: number
  /** In the owner's order and spelling; the many names of plain text are one "text/plain". */
  readonly formats: readonly string[]
  /** False while the owner has yet to hand out something that it names, as a busy program does. */
  readonly isWhole: boolean
  /** The desktop offers it in the place of the program that it was copied in, which has ended. */
  readonly isFromManager: boolean
  text(): string
  html(): string
  bytes(format: string): Buffer
}

/** What one write puts on the clipboard, as one item. */
export interface ClipboardFlavours {
  text?: string
  html?: string
  /** PNG, never empty. */
  image?: Uint8Array
  /** Other formats by their names. */
  raw?: Readonly<Record<string, Uint8Array>>
}

export interface Clipboard extends EventSource<{ changed: [serial: number] }> {
  /** Grows with each change of the clipboard, our own writes included. */
  readonly serial: number
  /** The serial that the last write gave it, -1 before; a higher one is another program's copy. */
  readonly writtenSerial: number
  /** Some programs take a minute to hand out a picture: resolves when a snapshot can be had at once. */
  readAhead?(): Promise<void>
  /**
   * What the clipboard holds now. With a serial, a copy that came after it and was replaced since is returned first, if
   * the system still knows it: such a one can always be loaded.
   */
  snapshot(after?: number | null): Promise<ClipboardSnapshot>
  /**
   * Fetches the contents of some formats ("text/plain" for text, "text/html" for HTML). False when the clipboard has
   * changed since the snapshot. A format whose owner does not answer within 2 s is empty.
   */
  load(snapshot: ClipboardSnapshot, formats: readonly string[]): Promise<boolean>
  /** Replaces everything. Resolves with the new serial when a read would see it; rejects when nothing was written. */
  write(flavours: ClipboardFlavours): Promise<number>
  /**
   * Offers the text that was written last also as the selected text, where the system tells the two apart. Whether it was
   * a text and nothing else, such as a file with its name.
   */
  select(): Promise<boolean>
}
