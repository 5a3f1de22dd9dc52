import type { Client, Display, InputDevice, InputDevices, KeyPresser } from 'x11'

const KEY_PRESS = 2
const KEY_RELEASE = 3
const ALL_KEYBOARDS = 0
/** Passes on what all keyboards say, and knows which of them it heard last. */
const MAIN_KEYBOARD = 3
const HAS_KEYS = 0

export const answered = <Value>(ask: (answer: (error: Error | null, value: Value) => void) => void) =>
  new Promise<Value>((resolve, reject) => ask((error, value) => (error ? reject(error) : resolve(value))))

interface Stroke {
  code: number
  isPress: boolean
}

/** A key that somebody else pressed, the keys that were down by then, and whether the server has told of it as of any other. */
interface OtherKey {
  code: number
  down: number[]
  isTold: boolean
}

/**
 * Presses keys on the keyboard that the user types on. The one that the server has for tools may have another layout, and
 * a modifier that is put down there for the user stays down when the finger goes up.
 */
export class X11Keys {
  readonly #client: Client
  readonly #root: number
  readonly #presser: KeyPresser
  readonly #devices: InputDevices | undefined
  /** 0 for that of tools, while no other is known. */
  #keyboard = 0
  /** Since it was last asked which keys are down: how often the user let go of each, less how often they pressed it. */
  readonly #letGo = new Map<number, number>()
  #isHeld = false
  /** What keys have done since then on any keyboard, and what of it was done here; and which presses programs were told of. */
  #heard: Stroke[] = []
  #done: Stroke[] = []
  #told: number[] = []
  #wereDown: readonly number[] = []

  private constructor({ client, screen }: Display, presser: KeyPresser, devices?: InputDevices) {
    this.#client = client
    this.#root = screen[0]!.root
    this.#presser = presser
    this.#devices = devices
    client.on('event', ({ name, keycode, detail, deviceId }) => {
      if (name === 'KeyPress') this.#told.push(keycode)
      // While the main keyboard is held, it tells of keys once more when they are passed on.
      if (!name.startsWith('XIRawKey') || (this.#isHeld && deviceId === MAIN_KEYBOARD)) return
      const isPress = name === 'XIRawKeyPress'
      this.#heard.push({ code: detail, isPress })
      this.#count(detail, isPress ? -1 : 1)
    })
  }

  static async open(display: Display): Promise<X11Keys> {
    const { client } = display
    const presser = await answered<KeyPresser>((answer) => client.require('xtest', answer))
    // Some servers that show windows from afar don't know keyboards apart.
    const devices = await answered<InputDevices>((answer) => client.require('xinput', answer)).catch(() => undefined)
    return new X11Keys(display, presser, devices)
  }

  #count = (code: number, change: number) => void this.#letGo.set(code, (this.#letGo.get(code) ?? 0) + change)

  async findKeyboard(): Promise<void> {
    const [main] = await answered<InputDevice[]>((answer) =>
      this.#devices ? this.#devices.XIQueryDevice(MAIN_KEYBOARD, answer) : answer(null, []),
    ).catch(() => [])
    const heardLast = main?.classes.find(({ type }) => type === HAS_KEYS)?.sourceId ?? MAIN_KEYBOARD
    this.#keyboard = heardLast === MAIN_KEYBOARD ? 0 : heardLast
  }

  #fake(type: number, codes: readonly number[]): void {
    for (const code of codes) {
      const request = Buffer.alloc(36)
      const event = this.#keyboard ? this.#devices!.firstEvent + type - 1 : type
      request.set([this.#presser.majorOpcode, 2, request.length / 4, 0, event, code])
      request[35] = this.#keyboard
      this.#client.seq_num++
      this.#client.pack_stream.put(request)
      this.#client.pack_stream.submit()
      this.#done.push({ code, isPress: type === KEY_PRESS })
      // The server tells of it as if the user had done it.
      this.#count(code, type === KEY_PRESS ? 1 : -1)
    }
  }

  down = (codes: readonly number[]) => this.#fake(KEY_PRESS, codes)
  up = (codes: readonly number[]) => this.#fake(KEY_RELEASE, codes)

  /** The server ignores a second press of a key that is down, so the user's finger is taken off it. */
  press(...codes: readonly number[]): void {
    this.up(codes)
    this.down(codes)
    this.up(codes.toReversed())
  }

  /** Those of the keys that are down. */
  async areDown(codes: readonly number[]): Promise<number[]> {
    const keys = await answered<Uint8Array>((answer) =>
      this.#client.QueryKeymap((error, down) => {
        this.#letGo.clear()
        this.#heard = []
        this.#done = []
        this.#told = []
        answer(error, down)
      }),
    )
    return codes.filter((code) => ((keys[code >> 3] ?? 0) & (1 << (code & 7))) !== 0)
  }

  /** As before, and has the server tell at once what fingers do, also on keys that are lifted or held back for a moment. */
  async watchDown(codes: readonly number[], isHeld: boolean): Promise<readonly number[]> {
    this.#isHeld = isHeld
    this.#watch(['RawKeyPress', 'RawKeyRelease'])
    return (this.#wereDown = await this.areDown(codes))
  }

  /** The keys that somebody else has pressed since, before this last one of those pressed here. */
  pressedAmong(last: number): OtherKey[] {
    const done = [...this.#done]
    const told = [...this.#told]
    const down = new Set(this.#wereDown)
    const others: OtherKey[] = []
    for (const { code, isPress } of this.#heard) {
      if (done[0]?.code === code && done[0].isPress === isPress) {
        done.shift()
        if (code === last) return others
      } else if (isPress) {
        const at = told.indexOf(code)
        if (at >= 0) told.splice(at, 1)
        others.push({ code, down: [...down], isTold: at >= 0 })
        down.add(code)
      } else down.delete(code)
    }
    return []
  }

  /** Puts the keys where the user's fingers have gone since. */
  followFingers(codes: readonly number[]): void {
    if (!this.#devices) return
    const letGo = new Map(this.#letGo)
    this.up(codes.filter((code) => (letGo.get(code) ?? 0) > 0))
    this.down(codes.filter((code) => (letGo.get(code) ?? 0) < 0))
    this.#watch([])
  }

  #watch(mask: readonly string[]): void {
    this.#devices?.XISelectEvents(this.#root, { deviceId: ALL_KEYBOARDS, mask })
  }
}
