import { setTimeout as wait } from 'node:timers/promises'
import { Emitter } from '../events.ts'
import type { HeldKeyboard, HookedKey, Keyboard, PasteAnswer, PasteKeys } from '../keyboard.ts'
import type { HelperProcess } from './helper-process.ts'
import { findTool } from './spawn-helper.ts'
import { HELD_MARK, PASSED_ON_MARK, X11Keyboard } from './x11-keyboard.ts'

/** As the hook reports the keys without characters. */
const hookCode = (keycode: number) => 3584 + keycode - 8
/** The helper waits three times as long before it gives the keyboard back. */
const ALIVE_MS = 3000
/** News of typed keys goes through some hands. */
const MARK_MS = 1000

/** One connection for everything that has to do with keys; a lost one is made again. */
export function connectKeyboard(helper: HelperProcess): () => Promise<X11Keyboard> {
  let server: Promise<X11Keyboard> | undefined
  const offered = {
    select: () => helper.ask('clipboard.select'),
    untilFetched: async (pressKeys: () => Promise<void>) => {
      const before = await helper.ask('clipboard.fetches')
      await pressKeys()
      await helper.ask('clipboard.fetchedAgain', before)
    },
  }
  /** Without a window nothing is watched. A lost helper starts anew, and is told again. */
  const tellAlive = (window: number | null) => helper.ask('keyboard.coreIsAlive', window).catch(() => {})
  async function open(lost?: X11Keyboard): Promise<X11Keyboard> {
    const keyboard = await X11Keyboard.open(offered)
    keyboard.onLost = () => {
      void tellAlive(null)
      void connect(keyboard)
    }
    if (lost) {
      const { isHeard, onShortcut, onLayout, shortcuts } = lost
      Object.assign(keyboard, { isHeard, onShortcut, onLayout })
      await Promise.all([...shortcuts].map((shortcut) => keyboard.takeShortcut(...shortcut)))
    }
    return keyboard
  }
  function connect(lost?: X11Keyboard): Promise<X11Keyboard> {
    server = open(lost)
    server.catch(() => (server = undefined))
    return server
  }
  const sayAlive = () =>
    void server?.then(
      ({ window }) => tellAlive(window),
      () => {},
    )
  helper.onRestart(sayAlive)
  // Under Wayland nobody holds the keyboard.
  if (!process.env.WAYLAND_DISPLAY) setInterval(sayAlive, ALIVE_MS).unref()
  return () => server ?? connect()
}

export class LinuxKeyboard extends Emitter<{ keydown: [key: HookedKey]; mousedown: [] }> implements Keyboard {
  #isHooked = false
  /** Keys that are held back come once more when they are passed on. */
  #isHeld = false
  #onMark = () => {}

  constructor(
    readonly helper: HelperProcess,
    readonly server: () => Promise<X11Keyboard>,
  ) {
    super()
    helper.onRestart(() => this.#isHooked && void this.startHook())
    helper.serve({
      'keyboard.keydown': (key) => this.#hear(key),
      'keyboard.mousedown': () => this.emit('mousedown'),
    })
  }

  #hear(key: HookedKey): void {
    const isMark = key.code === hookCode(HELD_MARK)
    if (isMark || key.code === hookCode(PASSED_ON_MARK)) this.#isHeld = isMark
    else if (!this.#isHeld) this.emit('keydown', key)
    if (isMark) this.#onMark()
  }

  /** Under Wayland the X server hears only the keys of its own programs. */
  hookAvailable = async () => !process.env.WAYLAND_DISPLAY && findTool('xinput') !== undefined

  startHook = async () => {
    this.#isHooked = (await this.hookAvailable()) && (await this.helper.ask('keyboard.startHook').catch(() => false))
    this.#isHeld = false
    if (this.#isHooked) (await this.server()).isHeard = true
    return this.#isHooked
  }

  modifiersHeld = () => this.helper.ask('keyboard.modifiersHeld')
  hasReturned = () => this.helper.ask('keyboard.hasReturned')

  async hold(): Promise<HeldKeyboard | null> {
    if (process.env.WAYLAND_DISPLAY) return null
    const server = await this.server()
    const held = await server.hold()
    if (held) server.holdBackFirst(await this.helper.ask('keyboard.takeTypedAhead').catch(() => []))
    return held
  }

  async countUnseen(): Promise<number | null> {
    if (!this.#isHooked) return null
    const told = this.#isHeld || new Promise<void>((resolve) => (this.#onMark = resolve))
    const server = await this.server()
    const [unseen] = await Promise.race([Promise.all([server.unseen, told]), wait(MARK_MS, [null])])
    return unseen
  }

  async windowInFront(): Promise<string | undefined> {
    if (!process.env.WAYLAND_DISPLAY) return (await this.server()).windowInFront()
    const front = await this.helper.ask('screen.activeWindow').catch(() => null)
    return front ? `"${front.program}"` : undefined
  }

  /** Where a Wayland desktop presses no keys for programs, the windows of its X server can still be reached. */
  async pressPaste(keys: PasteKeys, erased?: number): Promise<PasteAnswer> {
    if (process.env.WAYLAND_DISPLAY) {
      const answer = await this.helper.ask('keyboard.pressPaste', keys).catch(() => false)
      const server = answer ? undefined : await this.server().catch(() => undefined)
      if (!(await server?.windowInFront())) return answer
    }
    await (await this.server()).paste(keys, erased)
    return true
  }
}
