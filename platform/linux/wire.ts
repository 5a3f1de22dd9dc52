/** Operations that one end of a wire offers to the other, by name. */
export type Operations<Ours> = { [Name in keyof Ours]: (...args: never[]) => unknown }

/** Operations as they are carried out: each may take its time. */
export type Served<Ours> = {
  [Name in keyof Ours]?: Ours[Name] extends (...args: infer Given) => infer Result
    ? (...args: Given) => Result | Promise<Result>
    : never
}

type Answer<Operation> = Operation extends (...args: never[]) => infer Result ? Awaited<Result> : never
type Args<Operation> = Operation extends (...args: infer Given) => unknown ? Given : never

type Message = { call: string; args: unknown[]; id?: number } | { answer: number; value?: unknown; error?: string }

const HEAD_BYTES = 8

/**
 * Takes the bytes out of a message and leaves their lengths. Written as JSON, Node's byte arrays would first turn
 * themselves into lists of numbers, which takes a second for a large picture.
 */
function withoutBytes(value: unknown, parts: Uint8Array[]): unknown {
  if (value instanceof Uint8Array) {
    parts.push(value)
    return { $bytes: value.length }
  }
  if (Array.isArray(value)) return value.map((entry) => withoutBytes(entry, parts))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, withoutBytes(entry, parts)]))
}

/** Bytes travel behind the JSON text as they are; in the text stands their place in line. */
function packMessage(message: Message): Uint8Array[] {
  const parts: Uint8Array[] = []
  const text = JSON.stringify(withoutBytes(message, parts))
  const json = new TextEncoder().encode(text)
  const head = new Uint8Array(HEAD_BYTES)
  const numbers = new DataView(head.buffer)
  numbers.setUint32(0, json.length, true)
  numbers.setUint32(
    4,
    parts.reduce((sum, part) => sum + part.length, 0),
    true,
  )
  return [head, json, ...parts]
}

function unpackMessage(json: Uint8Array, body: Uint8Array): Message {
  let place = 0
  return JSON.parse(new TextDecoder().decode(json), (_key, value) => {
    if (typeof value?.$bytes !== 'number') return value
    return body.subarray(place, (place += value.$bytes))
  })
}

/** Cuts what arrives, in pieces of any size, into messages. */
class MessageReader {
  #pieces: Uint8Array[] = []
  #waiting = 0
  #wanted = HEAD_BYTES

  read(piece: Uint8Array): Message[] {
    const messages: Message[] = []
    this.#pieces.push(piece)
    this.#waiting += piece.length
    while (this.#waiting >= this.#wanted) {
      const bytes = this.#join()
      const numbers = new DataView(bytes.buffer, bytes.byteOffset)
      const jsonEnd = HEAD_BYTES + numbers.getUint32(0, true)
      const end = jsonEnd + numbers.getUint32(4, true)
      this.#wanted = end
      if (bytes.length < end) return messages
      this.#pieces = bytes.length > end ? [bytes.subarray(end)] : []
      this.#waiting = bytes.length - end
      this.#wanted = HEAD_BYTES
      messages.push(unpackMessage(bytes.subarray(HEAD_BYTES, jsonEnd), bytes.subarray(jsonEnd, end)))
    }
    return messages
  }

  #join(): Uint8Array {
    if (this.#pieces.length === 1) return this.#pieces[0]!
    const all = new Uint8Array(this.#waiting)
    let place = 0
    for (const piece of this.#pieces) {
      all.set(piece, place)
      place += piece.length
    }
    this.#pieces = [all]
    return all
  }
}

/**
 * Two processes that call each other's operations. Arguments and answers are plain data with byte arrays in it. Calls
 * start in the order in which they were made.
 */
export class Wire<Theirs extends Operations<Theirs>, Ours extends Operations<Ours>> {
  #served: Partial<Record<string, (...args: never[]) => unknown>> = {}
  #open = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>()
  #reader = new MessageReader()
  #lastId = 0

  constructor(readonly send: (bytes: Uint8Array[]) => void) {}

  serve(operations: Served<Ours>): void {
    Object.assign(this.#served, operations)
  }

  ask<Name extends keyof Theirs & string>(name: Name, ...args: Args<Theirs[Name]>): Promise<Answer<Theirs[Name]>> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#open.set(id, { resolve, reject })
      this.send(packMessage({ id, call: name, args }))
    })
  }

  tell<Name extends keyof Theirs & string>(name: Name, ...args: Args<Theirs[Name]>): void {
    this.send(packMessage({ call: name, args }))
  }

  receive(piece: Uint8Array): void {
    for (const message of this.#reader.read(piece)) {
      if ('call' in message) void this.#carryOut(message.call, message.args, message.id)
      else this.#settle(message.answer, message.value, message.error)
    }
  }

  /** The other end is gone: everything still open fails. */
  close(reason: string): void {
    for (const { reject } of this.#open.values()) reject(new Error(reason))
    this.#open.clear()
  }

  #settle(id: number, value: unknown, error: string | undefined): void {
    const open = this.#open.get(id)
    this.#open.delete(id)
    if (error === undefined) open?.resolve(value as never)
    else open?.reject(new Error(error))
  }

  async #carryOut(name: string, args: unknown[], id: number | undefined): Promise<void> {
    try {
      const operation = this.#served[name]
      if (!operation) throw new Error(`There is no operation "${name}"`)
      const value = await operation(...(args as never[]))
      if (id !== undefined) this.send(packMessage({ answer: id, value }))
    } catch (error) {
      // GLib's errors are no `Error`s, but have a message too.
      const message = (error as Partial<Error> | undefined)?.message ?? String(error)
      if (id === undefined) console.error(`[desktop] ${name} failed: ${message}`)
      else this.send(packMessage({ answer: id, error: message }))
    }
  }
}
