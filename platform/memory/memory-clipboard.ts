import { advertisedFormats, isFromManager, isHandedOut } from '../clipboard-formats.ts'
import type { Clipboard, ClipboardFlavours, ClipboardSnapshot } from '../clipboard.ts'
import { Emitter } from '../events.ts'
import type { Calls } from './calls.ts'

type Contents = Map<string, Buffer>

function contentsOf({ text, html, image, raw = {} }: ClipboardFlavours): Contents {
  const contents: Contents = new Map()
  if (text !== undefined) contents.set('text/plain', Buffer.from(text))
  if (html !== undefined) contents.set('text/html', Buffer.from(html))
  if (image) contents.set('image/png', Buffer.from(image))
  for (const [format, bytes] of Object.entries(raw)) contents.set(format, Buffer.from(bytes))
  return contents
}

class MemorySnapshot implements ClipboardSnapshot {
  readonly formats: readonly string[]
  readonly isWhole: boolean
  readonly isFromManager: boolean
  /** It can be loaded though another copy has taken its place. */
  isKept = false
  #loaded: Contents = new Map()

  constructor(
    readonly serial: number,
    readonly contents: Contents,
  ) {
    this.formats = advertisedFormats([...contents.keys()])
    this.isFromManager = isFromManager([...contents.keys()])
    this.isWhole = isHandedOut(
      this.formats,
      this.formats.filter((format) => contents.get(format)?.length),
    )
  }

  take(formats: readonly string[]): void {
    for (const format of formats) this.#loaded.set(format, this.contents.get(format) ?? Buffer.alloc(0))
  }

  bytes = (format: string) => this.#loaded.get(format) ?? Buffer.alloc(0)
  text = () => this.bytes('text/plain').toString('utf8')
  html = () => this.bytes('text/html').toString('utf8')
}

export class MemoryClipboard extends Emitter<{ changed: [serial: number] }> implements Clipboard {
  serial = 0
  writtenSerial = -1
  #contents: Contents = new Map()
  /** Other programs' copies that nobody had asked for yet. */
  #replaced: MemorySnapshot[] = []

  constructor(readonly calls: Calls) {
    super()
  }

  /** Another program copies something. An empty flavour stands for an owner that doesn't answer. */
  copy(flavours: ClipboardFlavours): void {
    if (this.serial !== this.writtenSerial) this.#replaced.push(this.#snapshot)
    this.#contents = contentsOf(flavours)
    this.emit('changed', ++this.serial)
  }

  /** What a program that pastes gets now. */
  get now(): { formats: string[]; text: string; html: string; bytes(format: string): Buffer } {
    const snapshot = new MemorySnapshot(this.serial, this.#contents)
    snapshot.take([...this.#contents.keys()])
    return {
      formats: [...snapshot.formats],
      text: snapshot.text(),
      html: snapshot.html(),
      bytes: snapshot.bytes,
    }
  }

  get #snapshot() {
    return new MemorySnapshot(this.serial, this.#contents)
  }

  snapshot(after?: number | null): Promise<ClipboardSnapshot> {
    return this.calls.run('clipboard.snapshot', [], () => {
      if (typeof after !== 'number') return this.#snapshot
      this.#replaced = this.#replaced.filter(({ serial }) => serial > after)
      const replaced = this.#replaced.shift()
      return replaced ? Object.assign(replaced, { isKept: true }) : this.#snapshot
    })
  }

  load(snapshot: ClipboardSnapshot, formats: readonly string[]): Promise<boolean> {
    return this.calls.run('clipboard.load', [snapshot, formats], () => {
      if (snapshot.serial !== this.serial && !(snapshot as MemorySnapshot).isKept) return false
      ;(snapshot as MemorySnapshot).take(formats)
      return true
    })
  }

  select(): Promise<boolean> {
    return this.calls.run('clipboard.select', [], () => {
      const { formats } = this.now
      return (
        formats.includes('text/plain') && !formats.some((one) => one === 'text/uri-list' || one.startsWith('image/'))
      )
    })
  }

  write(flavours: ClipboardFlavours): Promise<number> {
    return this.calls.run('clipboard.write', [flavours], () => {
      if (flavours.image?.length === 0) throw new Error('An empty picture cannot be written')
      this.copy(flavours)
      return (this.writtenSerial = this.serial)
    })
  }
}
