/** As much of the X11 client as is called here. */
declare module 'x11' {
  import type { Socket } from 'node:net'

  type Answer<Value> = (error: Error | null, value: Value) => void

  export interface KeyEvent {
    name: string
    keycode: number
    /** The key's number in events that a single keyboard sends. */
    detail: number
    deviceId?: number
    /** The modifiers that were held. */
    buttons: number
    time: number
  }
  export interface KeyPresser {
    majorOpcode: number
  }
  export interface InputDevice {
    classes: { type: number; sourceId: number }[]
  }
  export interface InputDevices {
    firstEvent: number
    XIQueryDevice(id: number, answer: Answer<InputDevice[]>): void
    XISelectEvents(window: number, which: { deviceId: number; mask: readonly string[] }): void
  }
  export interface Client {
    stream: Socket
    /** The number of the last request. */
    seq_num: number
    /** For requests that have no function here. */
    pack_stream: { put(request: Buffer): void; submit(): void }
    on(name: 'event', listener: (event: KeyEvent) => void): void
    on(name: 'error' | 'end', listener: (error?: Error) => void): void
    flush(): void
    terminate(): void
    require(extension: 'xtest', answer: Answer<KeyPresser>): void
    require(extension: 'xinput', answer: Answer<InputDevices>): void
    GrabKeyboard(
      window: number,
      ownerEvents: 0 | 1,
      time: number,
      pointerMode: number,
      keyboardMode: number,
      answer: Answer<number>,
    ): void
    UngrabKeyboard(time: number): void
    /** Answers at once with an error, or when something else was asked. */
    GrabKey(
      window: number,
      ownerEvents: 0 | 1,
      modifiers: number,
      keycode: number,
      pointerMode: number,
      keyboardMode: number,
      answer: (error: Error | null) => boolean,
    ): void
    UngrabKey(window: number, keycode: number, modifiers: number): void
    AllocID(): number
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
    ): void
    /** What to do with the answers that are still to come, by the numbers of their requests. */
    replies: Record<number, [unpack: unknown, answer?: (error: Error) => void]>
    GrabServer(): void
    UngrabServer(): void
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void
    GetProperty(
      erase: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ data: Buffer }>,
    ): void
    /** A bit for each key. */
    QueryKeymap(answer: Answer<Uint8Array>): void
    GetKeyboardMapping(first: number, count: number, answer: Answer<number[][]>): void
    GetModifierMapping(answer: Answer<number[][]>): void
  }
  export interface Display {
    client: Client
    screen: { root: number }[]
    min_keycode: number
    max_keycode: number
  }
  interface Options {
    bufferRequests?: { maxDelay: number; flushOnReply: boolean }
  }
  const x11: { createClient(options: Options, answer: Answer<Display>): Client }
  export default x11
}
