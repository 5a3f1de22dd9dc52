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
/** Shift, Control, Alt, Super, and that for third characters, by their places among the modifiers. */
const MODIFIERS = [0, 2, 3, 6, 7]

const MARK_MS = 500
/** From fetching a text to showing it. */
const INSERT_MS = 60

const CURRENT_TIME = 0
const ASYNC = 1

const answered = <Value>(ask: (answer: (error: Error | null, value: Value) => void) => void) =>
  new Promise<Value>((resolve, reject) => ask((error, value) => (error ? reject(error) : resolve(value))))

/** What pasting needs of the clipboard. */
interface Offered {
  /** Offers the text also as the selected text, which some programs paste on Shift+Insert. */
  select(): Promise<unknown>
  /** Presses the keys, and waits until the program in front has fetched the text, or seems not to want it. */
  untilFetched(pressKeys: () => Promise<void>): Promise<void>
}

/** The X server, asked without a tool: what is sent in one go comes between two keys of the user. */
export class X11Keyboard {
  readonly #client: Client
  readonly #keys: KeyPresser
  readonly #display: Display
  readonly #offered: Offered
  /** What was pressed while the keyboard was held; a program has seen none of it. */
  #heldBack: KeyEvent[] = []
  #onMark = () => {}
  /** Modifiers that were pressed again for the user, who may have let go of them at that very moment. */
  #pressedAgain: readonly number[] = []
  readonly #letGo = new Set<number>()
  isOpen = true

  private constructor(display: Display, keys: KeyPresser, offered: Offered) {
    this.#display = display
    this.#offered = offered
    this.#client = display.client
    this.#keys = keys
    this.#client.stream.unref()
    this.#client.on('event', (event) => {
      if (event.name === 'KeyRelease') this.#letGo.add(event.keycode)
      if (event.name !== 'KeyPress') return
      if (event.keycode === MARK_KEYCODE) this.#onMark()
      else this.#heldBack.push(event)
    })
    for (const end of ['end', 'error'] as const) this.#client.on(end, () => (this.isOpen = false))
  }

  static async open(offered: Offered): Promise<X11Keyboard> {
    const { default: x11 } = await import('x11')
    const display = await answered<Display>((answer) => x11.createClient({ bufferRequests: true }, answer))
    const keys = await answered<KeyPresser>((answer) => display.client.require('xtest', answer))
    return new X11Keyboard(display, keys, offered)
  }

  get #root(): number {
    return this.#display.screen[0]!.root
  }

  #grab(): Promise<number> {
    return answered((answer) => this.#client.GrabKeyboard(this.#root, 0, CURRENT_TIME, ASYNC, ASYNC, answer))
  }

  #fake(type: number, codes: readonly number[]): void {
    for (const code of codes) this.#keys.FakeInput(type, code, 0, 0, 0, 0)
  }

  /** The server ignores a second press of a key that is down, so the user's finger is taken off it. */
  #press(...codes: readonly number[]): void {
    const { KeyPress, KeyRelease } = this.#keys
    this.#fake(KeyRelease, codes)
    this.#fake(KeyPress, codes)
    this.#fake(KeyRelease, codes.toReversed())
  }

  /** The keys behind each modifier. */
  async #modifiers(): Promise<number[][]> {
    const codes = await answered<number[][]>((answer) => this.#client.GetModifierMapping(answer))
    return codes.map((some) => some.filter((code) => code > 0))
  }

  /** Lets the program in front hear keys, in one go: the user's own modifiers are lifted meanwhile. */
  async #pressInFront(modifiers: readonly number[][], pressKeys: () => void): Promise<void> {
    const keys = await answered<Uint8Array>((answer) =>
      this.#client.QueryKeymap((error, down) => {
        this.#letGo.clear()
        answer(error, down)
      }),
    )
    const isDown = (code: number) => ((keys[code >> 3] ?? 0) & (1 << (code & 7))) !== 0
    const held = MODIFIERS.flatMap((place) => modifiers[place] ?? []).filter(isDown)
    this.#client.UngrabKeyboard(CURRENT_TIME)
    this.#fake(this.#keys.KeyRelease, held)
    pressKeys()
    this.#fake(this.#keys.KeyPress, held)
    this.#pressedAgain = held
    this.#client.flush()
  }

  /** To be called once the server has answered something since: by then all is heard that the user let go of before. */
  #liftLetGo(): void {
    const codes = this.#pressedAgain.filter((code) => this.#letGo.has(code))
    this.#fake(this.#keys.KeyRelease, codes)
    this.#client.flush()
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
    const letter = isTerminal ? undefined : codeOf(LETTER_V)
    const backspace = codeOf(BACKSPACE)
    const modifier = codeOf(letter ? CONTROL : SHIFT)
    const key = letter ?? codeOf(INSERT)
    if (!backspace || !modifier || !key) throw new Error('This keyboard has no keys to erase and to paste with')
    if (!letter) await this.#offered.select()
    const modifiers = await this.#modifiers()
    await this.#offered.untilFetched(async () => {
      await this.#pressInFront(modifiers, () => {
        for (let at = 0; at < count; at++) this.#press(backspace)
        this.#press(modifier, key)
      })
      await this.#grab()
      this.#liftLetGo()
    })
    await wait(INSERT_MS)
  }

  /** The program in front gets what was held back, in its order. */
  async #release(): Promise<void> {
    try {
      const modifiers = await this.#modifiers()
      const pressAgain = () => {
        for (const { keycode, buttons } of this.#heldBack.splice(0)) {
          const held = MODIFIERS.filter((place) => buttons & (1 << place)).flatMap(
            (place) => modifiers[place]?.[0] ?? [],
          )
          if (!modifiers.flat().includes(keycode)) this.#press(...held, keycode)
        }
      }
      // A key may have come here while the keyboard was let go.
      do {
        await this.#pressInFront(modifiers, pressAgain)
        await this.#modifiers()
        this.#liftLetGo()
      } while (this.#heldBack.length > 0)
    } finally {
      this.#client.UngrabKeyboard(CURRENT_TIME)
      this.#client.flush()
    }
  }
}
