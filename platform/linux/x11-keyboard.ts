import { setTimeout as wait } from 'node:timers/promises'
import type { Client, Display, KeyEvent, KeyPresser } from 'x11'
import type { HeldKeyboard, PasteKeys } from '../keyboard.ts'
import type { KeyCombination, PressedKey } from './protocol.ts'

/** No keyboard has keys of these numbers: pressed, they show which of the keys that are heard of no program has seen. */
export const HELD_MARK = 255
export const PASSED_ON_MARK = 254

const BACKSPACE = 0xff08
const CONTROL = 0xffe3
const SHIFT = 0xffe1
const INSERT = 0xff63
const LETTER_V = 0x76
/** Shift, Control, Alt, Super, and that for third characters, by their places among the modifiers. */
const MODIFIERS = [0, 2, 3, 6, 7]
/** A shortcut works whether Caps Lock and Num Lock are on or not. */
const LOCKS = [0, 2, 16, 18]
/** The modifiers of a shortcut, as they are told with a key. */
const SHORTCUT_MODIFIERS = 0b1001101

/** From fetching a text to showing it. */
const INSERT_MS = 60
/** Whatever hangs: nobody shall be locked out. */
const HOLD_LIMIT_MS = 3000
const KEY_UP_LIMIT_MS = 2000
const KEY_UP_STEP_MS = 10
/** A key held down goes up and down again in no time, many times a second. */
const REPEAT_MS = 5
const REPEATS_WITHIN_MS = 80

const CURRENT_TIME = 0
const FROZEN = 0
const ASYNC = 1
const ASYNC_KEYBOARD = 3
const ANY_TYPE = 0
/** Its number is the same at every server. */
const WM_CLASS = 67

const answered = <Value>(ask: (answer: (error: Error | null, value: Value) => void) => void) =>
  new Promise<Value>((resolve, reject) => ask((error, value) => (error ? reject(error) : resolve(value))))

/** What pasting needs of the clipboard. */
interface Offered {
  /** Offers the text also as the selected text, which some programs paste on Shift+Insert. */
  select(): Promise<unknown>
  /** Presses the keys, and waits until the program in front has fetched the text, or seems not to want it. */
  untilFetched(pressKeys: () => Promise<void>): Promise<void>
}

const isDown = (keys: Uint8Array, code: number) => ((keys[code >> 3] ?? 0) & (1 << (code & 7))) !== 0

/**
 * The keyboard at the X server. From a shortcut of ours on, or from `hold`, all keys come here; `release` passes them on in
 * their order. The server keeps back the keys behind a shortcut by itself until this process takes them, however late.
 */
export class X11Keyboard {
  readonly #client: Client
  readonly #keys: KeyPresser
  readonly #display: Display
  readonly #offered: Offered
  readonly #shortcuts = new Map<string, KeyCombination>()
  /** Called when a shortcut was pressed, and when keys may mean something else than before. */
  onShortcut = (_accelerator: string, _time: number) => {}
  onLayout = () => {}
  /** Whether somebody listens to all keys, and needs the marks. */
  isHeard = false

  /** Those who need the keyboard held. */
  readonly #holders = new Set<object>()
  #passingOn: Promise<void> | undefined
  /** How many keys had come here before the mark: who listens to all keys was told of them, but no program has seen them. */
  unseen = Promise.resolve(0)
  #onMark = (_unseen: number) => {}
  /** What was pressed while the keyboard was held; no program has seen any of it. */
  #heldBack: PressedKey[] = []
  /** The requests between which the keyboard was free last: what is told with their numbers was pressed then. */
  #freeFrom = 0
  #freeUntil = Infinity
  /** The key of the last shortcut, when it went up by the server's clock, and when it was last repeated by ours. */
  #shortcutKey = 0
  #shortcutKeyUpAt: number | undefined
  #repeatedAt = 0
  /** Keys that the user let go of since it was last asked which are down. */
  readonly #letGo = new Set<number>()

  private constructor(display: Display, keys: KeyPresser, offered: Offered, lost: () => void) {
    this.#display = display
    this.#offered = offered
    this.#client = display.client
    this.#keys = keys
    this.#client.stream.unref()
    this.#client.on('event', (event) => this.#hear(event))
    this.#client.on('end', lost)
    this.#client.on('error', (error) => {
      // The server refuses single requests, too.
      if (error && 'majorOpcode' in error) console.warn('[keyboard]', error.message)
      else lost()
    })
  }

  static async open(offered: Offered, lost: () => void): Promise<X11Keyboard> {
    const { default: x11 } = await import('x11')
    const display = await answered<Display>((answer) => x11.createClient({ bufferRequests: true }, answer))
    const keys = await answered<KeyPresser>((answer) => display.client.require('xtest', answer))
    return new X11Keyboard(display, keys, offered, lost)
  }

  get #root(): number {
    return this.#display.screen[0]!.root
  }

  #hear(event: KeyEvent): void {
    if (event.name === 'MappingNotify') this.onLayout()
    if (event.name === 'KeyRelease') {
      this.#letGo.add(event.keycode)
      if (event.keycode === this.#shortcutKey) this.#shortcutKeyUpAt = event.time
    }
    if (event.name !== 'KeyPress') return
    if (event.keycode === HELD_MARK) this.#onMark(this.#heldBack.length)
    if (event.keycode >= PASSED_ON_MARK) return
    const wasFree = event.seq >= this.#freeFrom && event.seq < this.#freeUntil
    if (wasFree) return this.#shortcutPressed(event)
    const upAt = this.#shortcutKeyUpAt
    if (event.keycode !== this.#shortcutKey || (upAt !== undefined && event.time - upAt > REPEAT_MS))
      return void this.#heldBack.push(event)
    this.#shortcutKeyUpAt = undefined
    this.#repeatedAt = Date.now()
  }

  // Shortcuts

  #shortcutOf({ keycode, buttons }: PressedKey): string | undefined {
    const [accelerator] =
      [...this.#shortcuts].find(
        ([, { codes, modifiers }]) => codes.includes(keycode) && (buttons & SHORTCUT_MODIFIERS) === modifiers,
      ) ?? []
    return accelerator
  }

  #shortcutPressed(event: KeyEvent): void {
    const accelerator = this.#shortcutOf(event)
    this.#shortcutKey = event.keycode
    this.#shortcutKeyUpAt = undefined
    const isFree = this.#freeUntil === Infinity
    const held = this.#holdOn()
    if (isFree) void this.#take()
    // Whoever acts on it holds the keyboard on from here.
    if (accelerator) this.onShortcut(accelerator, event.time)
    void held.release()
  }

  /** False when another program has the keys, or another shortcut of ours. */
  async takeShortcut(accelerator: string, { codes, modifiers }: KeyCombination): Promise<boolean> {
    const isOurs = [...this.#shortcuts.values()].some(
      (other) => other.modifiers === modifiers && other.codes.some((code) => codes.includes(code)),
    )
    if (isOurs || codes.length === 0) return false
    this.#shortcuts.set(accelerator, { codes, modifiers })
    const refused = await Promise.all(
      this.#grabs({ codes, modifiers }).map(
        ([code, held]) =>
          new Promise<boolean>((tell) =>
            this.#client.GrabKey(this.#root, 0, held, code, ASYNC, FROZEN, (error) => {
              tell(Boolean(error))
              return true
            }),
          ),
      ),
    )
    if (refused.includes(true)) this.giveShortcutBack(accelerator)
    return !refused.includes(true)
  }

  giveShortcutBack(accelerator: string): void {
    const combination = this.#shortcuts.get(accelerator)
    this.#shortcuts.delete(accelerator)
    for (const [code, held] of combination ? this.#grabs(combination) : [])
      this.#client.UngrabKey(this.#root, code, held)
    this.#client.flush()
  }

  #grabs = ({ codes, modifiers }: KeyCombination) =>
    codes.flatMap((code) => LOCKS.map((locks) => [code, modifiers | locks] as const))

  // Holding

  #grab(mode = ASYNC): Promise<number> {
    const status = answered<number>((answer) =>
      this.#client.GrabKeyboard(this.#root, 0, CURRENT_TIME, ASYNC, mode, answer),
    )
    this.#freeUntil = Math.min(this.#freeUntil, this.#client.seq_num)
    return status
  }

  /** Returns whether no other program has the keyboard to itself. */
  async #take(): Promise<boolean> {
    const status = this.#grab()
    this.#client.AllowEvents(ASYNC_KEYBOARD, CURRENT_TIME)
    this.unseen = new Promise((resolve) => (this.#onMark = resolve))
    this.#mark(HELD_MARK)
    this.#client.flush()
    return (await status) === 0
  }

  #free(): void {
    this.#client.UngrabKeyboard(CURRENT_TIME)
    this.#freeFrom = this.#client.seq_num
    this.#freeUntil = Infinity
  }

  #holdOn(): HeldKeyboard {
    const holder = {}
    this.#holders.add(holder)
    const release = () => {
      clearTimeout(limit)
      this.#holders.delete(holder)
      return this.#holders.size > 0 ? Promise.resolve() : (this.#passingOn ??= this.#passOn())
    }
    const limit = setTimeout(() => void release(), HOLD_LIMIT_MS).unref()
    return { release }
  }

  /** Null when another program has the keyboard to itself. */
  async hold(): Promise<HeldKeyboard | null> {
    const isFree = this.#freeUntil === Infinity
    const held = this.#holdOn()
    if (!isFree || (await this.#take())) return held
    await held.release()
    return null
  }

  /** Puts keys in front of those held back: a window of ours had them, but they are for the program in front. */
  holdBackFirst(keys: readonly PressedKey[]): void {
    this.#heldBack.unshift(...keys)
  }

  /** The program in front gets what was held back, in its order. */
  async #passOn(): Promise<void> {
    try {
      await this.#shortcutKeyUp()
      this.#mark(PASSED_ON_MARK)
      for (;;) {
        // Frozen, no key is missing here, and none comes before the keyboard is free.
        const isHeld = (await this.#grab(FROZEN)) === 0
        if (this.#holders.size > 0) return void this.#take()
        if (!isHeld || this.#heldBack.length === 0) return this.#free()
        await this.#grab()
        await this.#pressInFront((modifiers) => this.#pressAgain(modifiers))
      }
    } finally {
      this.#client.flush()
      this.#passingOn = undefined
    }
  }

  /** Held down, it would repeat the shortcut. */
  async #shortcutKeyUp(): Promise<void> {
    const key = this.#shortcutKey
    const isHeld = async () => isDown(await this.#keysDown(), key) || Date.now() - this.#repeatedAt < REPEATS_WITHIN_MS
    for (const end = Date.now() + KEY_UP_LIMIT_MS; key && (await isHeld()); await wait(KEY_UP_STEP_MS))
      if (Date.now() > end) this.#fake(this.#keys.KeyRelease, [key])
    this.#shortcutKey = 0
  }

  // Pressing

  async #property(window: number, name: number): Promise<Buffer> {
    const { data } = await answered<{ data: Buffer }>((answer) =>
      this.#client.GetProperty(0, window, name, ANY_TYPE, 0, 64, answer),
    )
    return data
  }

  /** The names that a window has for window managers; undefined when the desktop names none. */
  async windowInFront(): Promise<string | undefined> {
    const active = await answered<number>((answer) => this.#client.InternAtom(false, '_NET_ACTIVE_WINDOW', answer))
    const window = await this.#property(this.#root, active)
    if (window.length < 4 || window.readUInt32LE() === 0) return undefined
    const names = await this.#property(window.readUInt32LE(), WM_CLASS).catch(() => Buffer.alloc(0))
    return names
      .toString('latin1')
      .split('\0')
      .flatMap((name) => (name ? [`"${name}"`] : []))
      .join(', ')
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

  #mark(code: number): void {
    if (this.isHeard) this.#press(code)
  }

  #keysDown = () =>
    answered<Uint8Array>((answer) =>
      this.#client.QueryKeymap((error, keys) => {
        this.#letGo.clear()
        answer(error, keys)
      }),
    )

  /** The keys behind each modifier. */
  async #modifiers(): Promise<number[][]> {
    const codes = await answered<number[][]>((answer) => this.#client.GetModifierMapping(answer))
    return codes.map((some) => some.filter((code) => code > 0))
  }

  /**
   * Lets the program in front hear keys. The user's own modifiers are lifted meanwhile, and no other program gets a turn at
   * the server, so that nothing is typed between letting a held keyboard go and taking it again.
   */
  async #pressInFront(pressKeys: (modifiers: readonly number[][]) => void): Promise<void> {
    const modifiers = await this.#modifiers()
    const keys = await this.#keysDown()
    const held = MODIFIERS.flatMap((place) => modifiers[place] ?? []).filter((code) => isDown(keys, code))
    const isHeld = this.#holders.size > 0 || this.#passingOn
    this.#client.GrabServer()
    if (isHeld) this.#free()
    this.#fake(this.#keys.KeyRelease, held)
    pressKeys(modifiers)
    this.#fake(this.#keys.KeyPress, held)
    if (isHeld) void this.#grab()
    this.#client.UngrabServer()
    // By the answer all is heard that the user let go of before.
    await this.#modifiers()
    this.#fake(
      this.#keys.KeyRelease,
      held.filter((code) => this.#letGo.has(code)),
    )
    this.#client.flush()
  }

  /** Ends with a shortcut of ours: what was typed behind it waits until that is done. */
  #pressAgain(modifiers: readonly number[][]): void {
    for (let key = this.#heldBack.shift(); key; key = this.#shortcutOf(key) ? undefined : this.#heldBack.shift()) {
      const { keycode, buttons } = key
      const held = MODIFIERS.filter((place) => buttons & (1 << place)).flatMap((place) => modifiers[place]?.[0] ?? [])
      if (!modifiers.flat().includes(keycode)) this.#press(...held, keycode)
    }
  }

  /** Erases the last characters in the program in front and pastes in their place, without a key between. */
  async paste(keys: PasteKeys, erased = 0): Promise<void> {
    const { min_keycode: first, max_keycode: last } = this.#display
    const mapping = await answered<number[][]>((answer) =>
      this.#client.GetKeyboardMapping(first, last - first + 1, answer),
    )
    const codeOf = (symbol: number) => {
      const at = mapping.findIndex((symbols) => symbols.includes(symbol))
      return at < 0 ? undefined : first + at
    }
    const letter = keys === 'Control+V' ? codeOf(LETTER_V) : undefined
    const backspace = codeOf(BACKSPACE)
    const modifier = codeOf(letter ? CONTROL : SHIFT)
    const key = letter ?? codeOf(INSERT)
    if (!backspace || !modifier || !key) throw new Error('This keyboard has no keys to erase and to paste with')
    if (!letter) await this.#offered.select()
    await this.#offered.untilFetched(() =>
      this.#pressInFront(() => {
        for (let at = 0; at < erased; at++) this.#press(backspace)
        this.#press(modifier, key)
      }),
    )
    await wait(INSERT_MS)
  }
}
