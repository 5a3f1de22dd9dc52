import { setTimeout as wait } from 'node:timers/promises'
import type { Client, Display, KeyEvent, KeyPresser } from 'x11'
import type { HeldKeyboard } from '../keyboard.ts'

/** No keyboard has a key of this number: pressed, it shows how far the news of typed keys has come. */
export const MARK_KEYCODE = 255

const BACKSPACE = 0xff08
const CONTROL = 0xffe3
const SHIFT = 0xffe1
const INSERT = 0xff63
const LETTER_V = 0x76
/** Where V lies on keyboards that have no such letter. */
const PLACE_OF_V = 55
/** Shift, Control, Alt, Super, and that for third characters, by their places among the modifiers. */
const MODIFIERS = [0, 2, 3, 6, 7]

/** How long the user may take to let go of keys. */
const FREE_MS = 700
const FREE_STEP_MS = 4
const MARK_MS = 500
/** The program in front fetches what it is told to paste, and meanwhile must hear no other key. */
const FETCH_MS = 120

const CURRENT_TIME = 0
const ASYNC = 1

const answered = <Value>(ask: (answer: (error: Error | null, value: Value) => void) => void) =>
  new Promise<Value>((resolve, reject) => ask((error, value) => (error ? reject(error) : resolve(value))))

/** The X server, asked without a tool: what is sent in one go comes between two keys of the user. */
export class X11Keyboard {
  readonly #client: Client
  readonly #keys: KeyPresser
  readonly #display: Display
  /** What was pressed while the keyboard was held; a program has seen none of it. */
  #heldBack: KeyEvent[] = []
  #onMark = () => {}
  isOpen = true

  private constructor(display: Display, keys: KeyPresser) {
    this.#display = display
    this.#client = display.client
    this.#keys = keys
    this.#client.stream.unref()
    this.#client.on('event', (event) => {
      if (event.name !== 'KeyPress') return
      if (event.keycode === MARK_KEYCODE) this.#onMark()
      else this.#heldBack.push(event)
    })
    for (const end of ['end', 'error'] as const) this.#client.on(end, () => (this.isOpen = false))
  }

  static async open(): Promise<X11Keyboard> {
    const { default: x11 } = await import('x11')
    const display = await answered<Display>((answer) => x11.createClient({ bufferRequests: true }, answer))
    return new X11Keyboard(display, await answered((answer) => display.client.require('xtest', answer)))
  }

  get #root(): number {
    return this.#display.screen[0]!.root
  }

  #grab(): Promise<number> {
    return answered((answer) => this.#client.GrabKeyboard(this.#root, 0, CURRENT_TIME, ASYNC, ASYNC, answer))
  }

  #press(...codes: readonly number[]): void {
    const { KeyPress, KeyRelease } = this.#keys
    for (const code of codes) this.#keys.FakeInput(KeyPress, code, 0, 0, 0, 0)
    for (const code of codes.toReversed()) this.#keys.FakeInput(KeyRelease, code, 0, 0, 0, 0)
  }

  /** The keys that are down: the server ignores a second press of one. */
  async #down(): Promise<(code: number) => boolean> {
    const keys = await answered<Uint8Array>((answer) => this.#client.QueryKeymap(answer))
    return (code) => ((keys[code >> 3] ?? 0) & (1 << (code & 7))) !== 0
  }

  async #untilFree(codes: readonly number[]): Promise<void> {
    const end = Date.now() + FREE_MS
    while (codes.some(await this.#down()) && Date.now() < end) await wait(FREE_STEP_MS)
  }

  /** The keys behind each modifier. */
  async #modifiers(): Promise<{ codes: number[][]; all: number[] }> {
    const codes = await answered<number[][]>((answer) => this.#client.GetModifierMapping(answer))
    return { codes, all: MODIFIERS.flatMap((place) => codes[place] ?? []).filter((code) => code > 0) }
  }

  /** Null when another program holds the keyboard. */
  async hold(): Promise<HeldKeyboard | null> {
    this.#heldBack = []
    if ((await this.#grab()) !== 0) return null
    const marked = new Promise<number>((resolve) => (this.#onMark = () => resolve(this.#heldBack.length)))
    this.#press(MARK_KEYCODE)
    this.#client.flush()
    const unseen = await Promise.race([marked, wait(MARK_MS, null)])
    const release = () => this.#release()
    if (unseen !== null) return { unseen, replaceTyped: this.#replaceTyped.bind(this), release }
    await release()
    return null
  }

  async #replaceTyped(count: number, isTerminal: boolean): Promise<void> {
    const { min_keycode: first, max_keycode: last } = this.#display
    const mapping = await answered<number[][]>((answer) =>
      this.#client.GetKeyboardMapping(first, last - first + 1, answer),
    )
    const codeOf = (symbol: number) => {
      const at = mapping.findIndex((symbols) => symbols.includes(symbol))
      return at < 0 ? undefined : first + at
    }
    const backspace = codeOf(BACKSPACE)
    const modifier = codeOf(isTerminal ? SHIFT : CONTROL)
    const key = isTerminal ? codeOf(INSERT) : (codeOf(LETTER_V) ?? PLACE_OF_V)
    if (!backspace || !modifier || !key) throw new Error('This keyboard has no keys to erase and to paste with')
    await this.#untilFree([backspace, key, ...(await this.#modifiers()).all])
    this.#client.UngrabKeyboard(CURRENT_TIME)
    for (let at = 0; at < count; at++) this.#press(backspace)
    this.#press(modifier, key)
    await this.#grab()
    await wait(FETCH_MS)
  }

  /** The program in front gets what was held back, in its order, each key once the user has let go of it. */
  async #release(): Promise<void> {
    try {
      await this.#passOn()
    } finally {
      this.#client.UngrabKeyboard(CURRENT_TIME)
      this.#client.flush()
    }
  }

  async #passOn(): Promise<void> {
    const { codes, all } = await this.#modifiers()
    const pressAgain = ({ keycode, buttons }: KeyEvent) => {
      const held = MODIFIERS.filter((place) => buttons & (1 << place)).flatMap(
        (place) => codes[place]?.find((code) => code > 0) ?? [],
      )
      if (!codes.flat().includes(keycode)) this.#press(...held, keycode)
    }
    const end = Date.now() + FREE_MS
    while (this.#heldBack.length > 0 && Date.now() < end) {
      const isDown = await this.#down()
      const first = this.#heldBack.findIndex(({ keycode }) => isDown(keycode))
      const ready = all.some(isDown) ? [] : this.#heldBack.splice(0, first < 0 ? this.#heldBack.length : first)
      if (ready.length === 0) {
        await wait(FREE_STEP_MS)
        continue
      }
      this.#client.UngrabKeyboard(CURRENT_TIME)
      for (const event of ready) pressAgain(event)
      await this.#grab()
    }
    this.#client.UngrabKeyboard(CURRENT_TIME)
    await this.#down() // What was pressed until now has come here.
    for (const event of this.#heldBack.splice(0)) pressAgain(event)
  }
}
