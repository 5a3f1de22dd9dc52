import { fork, type ChildProcess } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

/** Each benchmark is one file when it runs, and this is a part of it. */
const HERE = fileURLToPath(import.meta.url)

/** A process that carries out one request after another, and tells of what happens meanwhile. */
export class Helper {
  readonly #process: ChildProcess
  readonly #answers = new Map<number, { resolve(answer: unknown): void; reject(error: Error): void }>()
  readonly #events: { name: string; value: unknown }[] = []
  readonly #ended: Promise<void>
  #asked = 0

  constructor(role: string, env: Record<string, string> = {}) {
    this.#process = fork(HERE, [role], {
      env: { ...process.env, ...env },
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    this.#process.on('message', (message: { id?: number; answer?: unknown; error?: string; name?: string }) => {
      if (message.name) this.#events.push({ name: message.name, value: message.answer })
      else if (message.error) this.#answers.get(message.id!)?.reject(new Error(message.error))
      else this.#answers.get(message.id!)?.resolve(message.answer)
    })
    const kill = () => this.#process.kill('SIGKILL')
    process.once('exit', kill)
    this.#ended = new Promise((resolve) => {
      this.#process.once('exit', () => {
        process.off('exit', kill)
        for (const { reject } of this.#answers.values()) reject(new Error(`The ${role} has ended.`))
        resolve()
      })
    })
  }

  ask<Answer = void>(what: string, ...args: unknown[]): Promise<Answer> {
    const id = ++this.#asked
    return new Promise((resolve, reject) => {
      this.#answers.set(id, { resolve: resolve as (answer: unknown) => void, reject })
      this.#process.send({ id, what, args })
    })
  }

  /** The value of the next event that fits, told since the last one was taken. */
  async heard<Value>(name: string, fits: (value: Value) => boolean): Promise<Value> {
    for (;;) {
      const found = this.#events.findIndex((event) => event.name === name && fits(event.value as Value))
      if (found >= 0) return this.#events.splice(0, found + 1).at(-1)!.value as Value
      await wait(1)
    }
  }

  /** All values of such events since the last one was taken. */
  told = (name: string) => this.#events.filter((event) => event.name === name).map(({ value }) => value)

  end = () => this.#process.kill()

  /** At once, in the middle of whatever it does. Resolves when nothing of it runs any more. */
  async kill(): Promise<void> {
    this.#process.kill('SIGKILL')
    await this.#ended
  }
}

type Requests = Record<string, (...args: never[]) => unknown>

/** The other end of `Helper`. */
export function serve(requests: Requests): void {
  process.once('disconnect', () => process.exit())
  process.on('message', ({ id, what, args }: { id: number; what: string; args: never[] }) => {
    Promise.resolve()
      .then(() => requests[what]!(...args))
      .then(
        (answer) => process.send!({ id, answer }),
        (error: Error) => process.send!({ id, error: error.stack }),
      )
  })
}

/** In a process that a `Helper` has started: becomes what it was started as. */
export async function takeRole(roles: Record<string, () => Promise<void>>): Promise<void> {
  if (process.argv[1] === HERE) await roles[process.argv[2]!]?.()
}
