import type { CoreMessage, PageMessage } from '../../packages/shared/bridge-messages.ts'

const RECONNECT_MS = 500

/** The page's line to the core. What is asked before it stands waits; should it break, it is made again. */
export class BridgeConnection {
  readonly #answers = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  readonly #listeners = new Map<string, Set<(payload: unknown) => void>>()
  #waiting: string[] = []
  #socket: WebSocket | undefined
  #lastId = 0

  constructor(readonly address: string) {
    this.#connect()
  }

  #connect(): void {
    const socket = new WebSocket(this.address)
    socket.onopen = () => {
      this.#socket = socket
      for (const text of this.#waiting) socket.send(text)
      this.#waiting = []
    }
    socket.onmessage = ({ data }) => this.#receive(JSON.parse(String(data)) as CoreMessage)
    socket.onclose = () => {
      // Only what was sent is lost; what still waits goes out on the next line.
      if (this.#socket) this.#failSent()
      this.#socket = undefined
      setTimeout(() => this.#connect(), RECONNECT_MS)
    }
  }

  #failSent(): void {
    for (const { reject } of this.#answers.values()) reject(new Error('The connection to Vellumate was lost'))
    this.#answers.clear()
  }

  #receive(message: CoreMessage): void {
    if ('channel' in message) {
      for (const listener of this.#listeners.get(message.channel) ?? []) listener(message.payload)
      return
    }
    const answer = this.#answers.get(message.id)
    this.#answers.delete(message.id)
    if ('error' in message) answer?.reject(new Error(message.error))
    else answer?.resolve(message.value)
  }

  #send(id: number, channel: string, args: unknown[]): void {
    const absent = args.flatMap((arg, place) => (arg === undefined ? [place] : []))
    const message: PageMessage = { id, channel, args, ...(absent.length > 0 && { absent }) }
    const text = JSON.stringify(message)
    if (this.#socket) this.#socket.send(text)
    else this.#waiting.push(text)
  }

  ask(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId
      this.#answers.set(id, { resolve, reject })
      this.#send(id, channel, args)
    })
  }

  tell(channel: string, args: unknown[]): void {
    this.#send(0, channel, args)
  }

  listen(channel: string, listener: (payload: unknown) => void): () => void {
    const own = (payload: unknown) => listener(payload)
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(own))
    return () => void listeners.delete(own)
  }
}
