import type { Clipboard, ClipboardFlavours, ClipboardSnapshot } from '../clipboard.ts'
import { Emitter } from '../events.ts'
import { utf8Text } from '../utf8-text.ts'
import type { HelperProcess } from './helper-process.ts'

class LinuxSnapshot implements ClipboardSnapshot {
  readonly #loaded = new Map<string, Buffer>()
  readonly #texts = new Map<string, string>()

  constructor(
    readonly serial: number,
    readonly formats: readonly string[],
    readonly isWhole: boolean,
    readonly isFromManager: boolean,
    readonly isLoaded: boolean,
  ) {}

  bytes = (format: string) => this.#loaded.get(format) ?? Buffer.alloc(0)
  text = () => this.#decoded('text/plain')
  html = () => this.#decoded('text/html')

  /** Once: many rules ask for the text, and megabytes of it take milliseconds each time. */
  #decoded(format: string): string {
    const text = this.#texts.get(format) ?? utf8Text(this.bytes(format))
    this.#texts.set(format, text)
    return text
  }

  take(format: string, { buffer, byteOffset, length }: Uint8Array): void {
    this.#loaded.set(format, Buffer.from(buffer as ArrayBuffer, byteOffset, length))
    this.#texts.delete(format)
  }
}

export class LinuxClipboard extends Emitter<{ changed: [serial: number] }> implements Clipboard {
  serial = 0
  writtenSerial = -1
  /** Each helper counts from 0; what is counted here only grows. */
  #before = 0
  /** What we wrote, while it is on the clipboard. */
  #ours: ClipboardFlavours | undefined

  constructor(readonly helper: HelperProcess) {
    super()
    helper.serve({ 'clipboard.changed': (serial) => this.#change(this.#before + serial) })
    // What the lost helper had on the clipboard is lost too.
    helper.onRestart(() => {
      const lost = this.#ours
      this.#before = this.serial + 1
      this.#change(this.#before)
      if (lost) this.write(lost).catch((error: Error) => console.warn('[clipboard] lost:', error.message))
    })
  }

  #change(serial: number): void {
    this.serial = serial
    this.#ours = undefined
    this.emit('changed', serial)
  }

  readAhead = () => this.helper.ask('clipboard.readAhead')

  async snapshot(after?: number | null): Promise<ClipboardSnapshot> {
    const since = typeof after === 'number' ? [after - this.#before] : []
    const answer = await this.helper.ask('clipboard.snapshot', ...since)
    const { serial, formats, isWhole, isFromManager, contents } = answer
    const snapshot = new LinuxSnapshot(this.#before + serial, formats, isWhole, isFromManager, contents !== undefined)
    for (const [format, bytes] of contents ?? []) snapshot.take(format, bytes)
    return snapshot
  }

  async load(snapshot: ClipboardSnapshot, formats: readonly string[]): Promise<boolean> {
    if ((snapshot as LinuxSnapshot).isLoaded) return true
    const offered = formats.filter((format) => snapshot.formats.includes(format))
    const loaded = await this.helper.ask('clipboard.load', snapshot.serial - this.#before, offered)
    for (const [index, format] of offered.entries())
      if (loaded) (snapshot as LinuxSnapshot).take(format, loaded[index]!)
    return loaded !== null
  }

  select = () => this.helper.ask('clipboard.select')

  async write(contents: ClipboardFlavours): Promise<number> {
    const { text, html, image, raw = {} } = contents
    if (image?.length === 0) throw new Error('An empty picture cannot be written')
    const flavours: [string, Uint8Array][] = []
    if (text !== undefined) flavours.push(['text/plain', Buffer.from(text)])
    if (html !== undefined) flavours.push(['text/html', Buffer.from(html)])
    if (image) flavours.push(['image/png', image])
    const serial = await this.helper.ask('clipboard.write', [...flavours, ...Object.entries(raw)])
    this.writtenSerial = this.#before + serial
    if (this.serial === this.writtenSerial) this.#ours = contents
    return this.writtenSerial
  }
}
