import { setTimeout as wait } from 'node:timers/promises'
import type { Client, Display, KeyEvent } from 'x11'
import type { HeldKeyboard, PasteKeys } from '../keyboard.ts'
import type { KeyCombination, PressedKey } from './protocol.ts'
import { answered, X11Keys } from './x11-keys.ts'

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
/** What counts for a shortcut of the modifiers and mouse buttons that are told with a key. */
const ALL_BUT_LOCKS = 0b11101101

/** From fetching a text to showing it. */
const INSERT_MS = 60
/** Whatever hangs: nobody shall be locked out. Several pastes may take longer, as long as one is done after the other. */
const HANGS_MS = 3000
const KEY_UP_LIMIT_MS = 2000
const KEY_UP_STEP_MS = 10
/** A key held down goes up and down again in no time, many times a second. */
const REPEAT_MS = 5
const REPEATS_WITHIN_MS = 80
/** Between two keys of somebody who types. */
const TYPING_MS = 150

const CURRENT_TIME = 0
const FROZEN = 0
const ASYNC = 1
const ANY_TYPE = 0
const ANY_MODIFIER = 0x8000
const HEARS_ONLY = 2
/** Its number is the same at every server. */
const WM_CLASS = 67

interface HeldKey extends PressedKey {
  time: number
  isTold: boolean
}

/** What pasting needs of the clipboard. */
interface Offered {
  /** Offers the text also as the selected text, which some programs paste on Shift+Insert. */
  select(): Promise<unknown>
  /** Presses the keys, and waits until the program in front has fetched the text, or seems not to want it. */
  untilFetched(pressKeys: () => Promise<void>): Promise<void>
}

/**
 * The keyboard at the X server. From a shortcut of ours on, or from `hold`, all keys come here, and each has its turn in
 * their order: shortcuts of ours are told of, all others pressed again for the program in front. The server keeps back the
 * keys behind a shortcut by itself until this process takes them, however late.
 */
export class X11Keyboard {
  readonly #client: Client
  readonly #keys: X11Keys
  readonly #display: Display
  readonly #offered: Offered
  readonly shortcuts = new Map<string, KeyCombination>()
  /** Called when a shortcut was pressed, and when keys may mean something else than before. */
  onShortcut = (_accelerator: string, _time: number) => {}
  onLayout = () => {}
  /** Called when the connection is gone, and with it the shortcuts. */
  onLost = () => {}
  /** A window that nobody sees: whoever kills it ends this connection. */
  readonly window: number
  /** Whether somebody listens to all keys, and needs the marks. */
  isHeard = false

  /** Those who need the keyboard held. */
  readonly #holders = new Set<object>()
  readonly #hangs = setTimeout(() => {
    this.#holders.clear()
    void this.#goOn()
  }, HANGS_MS).unref()
  /** Whether keys go to the program in front. All that is heard then is a shortcut of ours, or a late mark. */
  #isFree = true
  #isGoingOn = false
  #turn: Promise<void> | undefined
  /** What was pressed since; no program has seen any of it. */
  #heldBack: HeldKey[] = []
  /** How many of them are passed on together: fewer while somebody types so fast that keys come among them. */
  #atOnce = Infinity
  /** Whether keys come back, up to the next mark, that were pressed here with one of the user's among them. */
  #isComingBack = false
  /** Whether who listens to all keys is told of those that come here now. */
  #isTold = true
  /** How many keys they were told of, up to the last mark, that no program has seen. */
  unseen = Promise.resolve(0)
  #onMark = (_unseen: number) => {}
  #pressedAt = 0
  #onPress = () => {}
  /** The last key, if it was a shortcut, when it went up by the server's clock, and when it was last repeated by ours. */
  #shortcutKey = 0
  #shortcutKeyUpAt: number | undefined
  #repeatedAt = 0

  private constructor(display: Display, keys: X11Keys, offered: Offered) {
    this.#display = display
    this.#offered = offered
    this.#client = display.client
    this.#keys = keys
    this.#client.stream.unref()
    this.window = this.#client.AllocID()
    this.#client.CreateWindow(this.window, this.#root, 0, 0, 1, 1, 0, 0, HEARS_ONLY)
    this.#client.on('event', (event) => this.#hear(event))
    this.#client.on('end', () => this.#lose())
    this.#client.on('error', (error) => {
      // The server refuses single requests, too.
      if (error && 'majorOpcode' in error) console.warn('[keyboard]', error.message)
      else this.#lose()
    })
  }

  /** Nobody shall wait for an answer that never comes, or for the keys. */
  #lose(): void {
    const { replies } = this.#client
    const { onLost } = this
    this.#client.replies = {}
    this.onLost = () => {}
    this.#isFree = true
    for (const [, answer] of Object.values(replies)) answer?.(new Error('The keyboard was lost'))
    onLost()
  }

  static async open(offered: Offered): Promise<X11Keyboard> {
    const { default: x11 } = await import('x11')
    // Requests of one moment reach the server in one piece, so that hardly a key comes between them.
    const bufferRequests = { maxDelay: Infinity, flushOnReply: false }
    const display = await answered<Display>((answer) => x11.createClient({ bufferRequests }, answer))
    display.client.GrabKey(display.screen[0]!.root, 0, ANY_MODIFIER, HELD_MARK, ASYNC, FROZEN, () => true)
    return new X11Keyboard(display, await X11Keys.open(display), offered)
  }

  get #root(): number {
    return this.#display.screen[0]!.root
  }

  #hear(event: KeyEvent): void {
    const { name, keycode, time } = event
    if (this.#isComingBack && keycode !== HELD_MARK) return
    if (name === 'MappingNotify') this.onLayout()
    if (name === 'KeyRelease' && keycode === this.#shortcutKey) this.#shortcutKeyUpAt = time
    if (name !== 'KeyPress') return
    if (keycode >= PASSED_ON_MARK) this.#hearMark(keycode)
    else if (this.#isRepeated(event)) return
    else this.#holdBack(event)
    if (!this.#isFree) return
    // After a hang it may come from a connection that is no more.
    this.#take().then(
      () => this.#goOn(),
      () => {},
    )
  }

  #holdBack({ keycode, buttons, time }: PressedKey & { time: number }): void {
    this.#pressedAt = Date.now()
    this.#onPress()
    this.#shortcutKey = this.#shortcutOf({ keycode, buttons }) ? keycode : 0
    this.#shortcutKeyUpAt = undefined
    this.#heldBack.push({ keycode, buttons, time, isTold: this.#isTold })
  }

  #hearMark(mark: number): void {
    this.#isTold = mark === PASSED_ON_MARK
    this.#isComingBack = false
    if (!this.#isTold) this.#onMark(this.#heldBack.filter(({ isTold }) => isTold).length)
  }

  // Shortcuts

  #shortcutOf({ keycode, buttons }: PressedKey): string | undefined {
    const [accelerator] =
      [...this.shortcuts].find(
        ([, { codes, modifiers }]) => codes.includes(keycode) && (buttons & ALL_BUT_LOCKS) === modifiers,
      ) ?? []
    return accelerator
  }

  /** A shortcut works once, however long its key is held down. */
  #isRepeated({ keycode, time }: KeyEvent): boolean {
    const upAt = this.#shortcutKeyUpAt ?? time
    if (keycode !== this.#shortcutKey || time - upAt > REPEAT_MS) return false
    this.#shortcutKeyUpAt = undefined
    this.#repeatedAt = Date.now()
    return true
  }

  /** False when another program has the keys, or another shortcut of ours. */
  async takeShortcut(accelerator: string, { codes, modifiers }: KeyCombination): Promise<boolean> {
    const isOurs = [...this.shortcuts.values()].some(
      (other) => other.modifiers === modifiers && other.codes.some((code) => codes.includes(code)),
    )
    if (isOurs || codes.length === 0) return false
    this.shortcuts.set(accelerator, { codes, modifiers })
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
    const combination = this.shortcuts.get(accelerator)
    this.shortcuts.delete(accelerator)
    for (const [code, held] of combination ? this.#grabs(combination) : [])
      this.#client.UngrabKey(this.#root, code, held)
    this.#client.flush()
  }

  #grabs = ({ codes, modifiers }: KeyCombination) =>
    codes.flatMap((code) => LOCKS.map((locks) => [code, modifiers | locks] as const))

  // Holding

  #grab = (mode = ASYNC) =>
    answered<number>((answer) => this.#client.GrabKeyboard(this.#root, 0, CURRENT_TIME, ASYNC, mode, answer))

  /** Returns whether no other program has the keyboard to itself. */
  async #take(): Promise<boolean> {
    this.#isFree = false
    const status = this.#grab()
    this.#expectMark()
    await this.#keys.findKeyboard()
    this.#mark(HELD_MARK)
    this.#client.flush()
    return (await status) === 0
  }

  #holdOn(): HeldKeyboard {
    const holder = {}
    this.#holders.add(holder)
    this.#hangs.refresh()
    const release = () => {
      this.#hangs.refresh()
      this.#holders.delete(holder)
      return this.#goOn()
    }
    return { release }
  }

  /** Null when another program has the keyboard to itself. */
  async hold(): Promise<HeldKeyboard | null> {
    const held = this.#holdOn()
    // Keys that are just being passed on reach their window first: it may be asked for them next.
    await this.#turn?.catch(() => {})
    if (!this.#isFree || (await this.#take())) return held
    await held.release()
    return null
  }

  /** Puts keys in front of those held back: a window of ours had them, but they are for the program in front. */
  holdBackFirst(keys: readonly PressedKey[]): void {
    this.#heldBack.unshift(...keys.map((key) => ({ ...key, time: CURRENT_TIME, isTold: false })))
  }

  /** Gives each key that was held back its turn, until somebody needs the keyboard held or it is free. */
  async #goOn(): Promise<void> {
    if (this.#isGoingOn) return
    this.#isGoingOn = true
    try {
      while (!this.#isFree && this.#holders.size === 0) await (this.#turn = this.#takeTurn())
    } catch (error) {
      // With the connection, everybody has the keyboard back.
      if (!this.#isFree) throw error
    } finally {
      this.#isGoingOn = false
    }
  }

  async #takeTurn(): Promise<void> {
    const [next] = this.#heldBack
    const shortcut = next && this.#shortcutOf(next)
    if (shortcut) {
      this.#heldBack.shift()
      const held = this.#holdOn()
      // Whoever acts on it holds the keyboard on by the next turn.
      setImmediate(() => void held.release())
      return this.onShortcut(shortcut, next.time)
    }
    await this.#shortcutKeyUp()
    if (this.#holders.size > 0) return
    if (next) return this.#passOn()
    this.#mark(PASSED_ON_MARK)
    // Frozen, no key is missing here, and none comes before the keyboard is free.
    await this.#grab(FROZEN)
    if (this.#heldBack.length > 0 || this.#holders.size > 0) return void (await this.#take())
    this.#client.UngrabKeyboard(CURRENT_TIME)
    this.#client.flush()
    this.#isFree = this.#isTold = true
  }

  /** Held down, it would repeat the shortcut. */
  async #shortcutKeyUp(): Promise<void> {
    const key = this.#shortcutKey
    const isHeld = async () =>
      (await this.#keys.areDown([key])).length > 0 || Date.now() - this.#repeatedAt < REPEATS_WITHIN_MS
    for (const end = Date.now() + KEY_UP_LIMIT_MS; key && (await isHeld()); await wait(KEY_UP_STEP_MS)) {
      if (this.#holders.size > 0) return
      if (Date.now() > end) this.#keys.up([key])
    }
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

  #mark(code: number): void {
    if (this.isHeard) this.#keys.press(code)
  }

  #expectMark(): void {
    this.unseen = new Promise((resolve) => (this.#onMark = resolve))
  }

  /** The keys behind each modifier. */
  async #modifiers(): Promise<number[][]> {
    const codes = await answered<number[][]>((answer) => this.#client.GetModifierMapping(answer))
    return codes.map((some) => some.filter((code) => code > 0))
  }

  /** Waits for the next key of somebody who types: right behind it hardly another comes among those pressed here. */
  async #keyGoesBy(): Promise<void> {
    if (Date.now() - this.#pressedAt > TYPING_MS) return
    await Promise.race([new Promise<void>((resolve) => (this.#onPress = resolve)), wait(TYPING_MS)])
  }

  /**
   * Lets the program in front hear keys, each with its modifiers; the user's own are lifted meanwhile. Held, the keyboard is
   * frozen until the server has them all, up to a mark that is a shortcut of ours: what the user types next waits behind
   * it. A key of the user's that came among them would be heard there, too. Then all of them come back here, and this
   * returns false.
   */
  async #pressInFront(keysOf: (modifiers: readonly number[][]) => number[][], onPassed?: () => void): Promise<boolean> {
    const modifiers = await this.#modifiers()
    await this.#keys.findKeyboard()
    await this.#keyGoesBy()
    const all = MODIFIERS.flatMap((place) => modifiers[place] ?? [])
    const isHeld = !this.#isFree
    const held = await this.#keys.watchDown(all, isHeld)
    this.#client.GrabServer()
    if (onPassed) this.#mark(PASSED_ON_MARK)
    if (isHeld) void this.#grab(FROZEN)
    // Held, one that goes down meanwhile counts as a key among these.
    this.#keys.up(isHeld ? held : all)
    for (const keys of keysOf(modifiers)) this.#keys.press(...keys)
    this.#keys.down(held)
    if (isHeld) {
      this.#expectMark()
      this.#keys.press(HELD_MARK)
    }
    this.#client.UngrabServer()
    // By the answer all is heard that the user did before.
    await this.#modifiers()
    const among = isHeld ? this.#keys.pressedAmong(HELD_MARK) : []
    for (const { code, down, isTold } of among) {
      if (isTold) continue
      const places = MODIFIERS.filter((place) => modifiers[place]?.some((modifier) => down.includes(modifier)))
      const buttons = places.reduce((sum, place) => sum | (1 << place), 0)
      this.#holdBack({ keycode: code, buttons, time: CURRENT_TIME })
    }
    this.#keys.followFingers(all)
    if (among.length > 0) this.#isComingBack = true
    else {
      onPassed?.()
      if (isHeld) this.#client.UngrabKeyboard(CURRENT_TIME)
    }
    if (isHeld) await this.#grab()
    this.#client.flush()
    return among.length === 0
  }

  /** Ends before a shortcut of ours, which has a turn of its own. */
  async #passOn(): Promise<void> {
    let passed: readonly HeldKey[] = []
    const isDone = await this.#pressInFront(
      (modifiers) => {
        const end = this.#heldBack.findIndex((key) => this.#shortcutOf(key))
        passed = this.#heldBack.slice(0, end < 0 ? undefined : end).slice(0, this.#atOnce)
        const typed = passed.filter(({ keycode }) => !modifiers.flat().includes(keycode))
        return typed.map(({ keycode, buttons }) => {
          const held = MODIFIERS.filter((place) => buttons & (1 << place))
          return [...held.flatMap((place) => modifiers[place]?.[0] ?? []), keycode]
        })
      },
      () => (this.#heldBack = this.#heldBack.filter((key) => !passed.includes(key))),
    )
    this.#atOnce = isDone ? this.#atOnce * 2 : Math.max(1, passed.length >> 1)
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
    const pressed = [...Array.from({ length: erased }, () => [backspace]), [modifier, key]]
    await this.#offered.untilFetched(async () => {
      while (!(await this.#pressInFront(() => pressed)));
    })
    await wait(INSERT_MS)
  }
}
