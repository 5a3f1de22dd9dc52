import type { ChildProcess } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { resolve } from 'node:path'
import type { ChildGone } from '../app.ts'
import {
  type CoreOperations,
  type HelperFacts,
  type HelperOperations,
  type HelperStart,
  LETS_GO,
  NO_DISPLAY,
} from './protocol.ts'
import { spawnHelper } from './spawn-helper.ts'
import { type Served, Wire } from './wire.ts'

type HelperWire = Wire<HelperOperations, CoreOperations>

const CALL_LIMIT_MS = 5000
/** These wait for the user, or for another program. */
const UNLIMITED = new Set<string>([
  'clipboard.readAhead',
  'dialogs.message',
  'dialogs.save',
  'dialogs.open',
  'dialogs.folder',
  'dialogs.openExternal',
  'dialogs.openPath',
  'dialogs.reveal',
  'secrets.key',
  'keyboard.pressPaste',
])
const END_LIMIT_MS = 1000
/** A large picture takes long on its way through a busy machine: while this much of it moves, the limit starts anew. */
const ON_ITS_WAY_BYTES = 100_000
const PIECE_BYTES = 1 << 18

/** How long to wait before the next start: at once, three times in two minutes, then once a minute. */
export function respawnDelay(earlierStarts: readonly number[], now: number): number {
  return earlierStarts.filter((start) => now - start < 120_000).length < 3 ? 0 : 60_000
}

const sleepSync = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)

/** A process that has ended stays listed, as "Z", until Node has time to take note. */
function hasLetGo(pid: number): boolean {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    return status.includes(`(${LETS_GO})`) || status[status.lastIndexOf(')') + 2] === 'Z'
  } catch {
    return true
  }
}

class NoDisplayError extends Error {}

/** The first words to an X server, and to a Wayland one: that all is well until here. */
const X11_HELLO = Buffer.from('6c000b000000000000000000', 'hex')
const WAYLAND_HELLO = Buffer.from('0100000000000c0002000000', 'hex')

/** Where the display of this session listens; null for one on another computer. */
function displaySocket({ WAYLAND_DISPLAY: wayland, XDG_RUNTIME_DIR: folder = '', DISPLAY = '' } = process.env) {
  if (wayland) return resolve(folder, wayland)
  const [, number] = /^(?:unix)?:(\d+)/.exec(DISPLAY) ?? []
  return number ? `/tmp/.X11-unix/X${number}` : null
}

async function isDisplayThere(): Promise<boolean> {
  const path = displaySocket()
  if (!path) return true
  return new Promise((tell) => {
    const socket = connect(path, () => socket.write(process.env.WAYLAND_DISPLAY ? WAYLAND_HELLO : X11_HELLO))
    // One that ends takes calls for a moment longer, but answers none.
    socket.once('data', () => {
      tell(true)
      socket.destroy()
    })
    socket.on('error', () => {})
    socket.once('close', () => tell(false))
  })
}

/**
 * The process behind all windows: GTK and WebKit, run by GJS. It is started again when it is lost; calls made in the
 * meantime wait for the new one.
 */
export class HelperProcess {
  readonly #served: Served<CoreOperations> = {}
  readonly #restarted: (() => void)[] = []
  readonly #lost: ((gone: ChildGone) => void)[] = []
  #sessionOver = () => {}
  readonly #waiting: (() => void)[] = []
  readonly #respawns: number[] = []
  #wire: HelperWire | undefined
  #child: ChildProcess | undefined
  #started = false
  #stopChecking: (() => void) | undefined
  #ending = false
  /** Bytes that have come from all helpers so far, and large messages that have gone to them. */
  #moved = 0
  /** Started before there was anything to ask of it. */
  #ahead: ChildProcess | undefined

  constructor(ahead?: ChildProcess) {
    this.#ahead = ahead
  }

  serve(operations: Served<CoreOperations>): void {
    Object.assign(this.#served, operations)
  }

  /** Puts back what the lost helper held, before any call that waits. */
  onRestart(putBack: () => void): void {
    this.#restarted.push(putBack)
  }

  /** It went although its display is still there. */
  onLost(listener: (gone: ChildGone) => void): void {
    this.#lost.push(listener)
  }

  /** The display went away while the program ran: its user has logged out. */
  onSessionOver(listener: () => void): void {
    this.#sessionOver = listener
  }

  /** Fails when there is no display or GJS is missing. */
  async start(wish: HelperStart): Promise<HelperFacts> {
    const { child, wire } = this.#spawn()
    const failed = new Promise<never>((_resolve, reject) => {
      const tell = (code: number | null) => {
        if (code === NO_DISPLAY) reject(new NoDisplayError('Vellumate found no display to show itself on.'))
        else reject(new Error('Vellumate could not reach the desktop.'))
      }
      child.once('error', reject)
      if (child.exitCode === null) child.once('exit', tell)
      else tell(child.exitCode)
    })
    const facts = await Promise.race([wire.ask('start', wish), failed])
    child.removeAllListeners('error')
    child.on('error', () => {})
    child.once('exit', (code, signal) => this.#recover(wish, code, signal))
    this.#wire = wire
    if (this.#started) for (const putBack of this.#restarted) putBack()
    this.#started = true
    for (const call of this.#waiting.splice(0)) call()
    return facts
  }

  #spawn(): { child: ChildProcess; wire: HelperWire } {
    const child = this.#ahead ?? spawnHelper()
    this.#ahead = undefined
    const socket = child.stdio[3] as Socket
    const wire: HelperWire = new Wire(this.#sendTo(socket))
    wire.serve(this.#served)
    socket.on('data', (piece: Buffer) => {
      this.#moved += piece.length
      wire.receive(piece)
    })
    socket.on('error', () => {})
    this.#child = child
    return { child, wire }
  }

  /** Large messages go piece by piece, so that one can see them move; nothing overtakes them. */
  #sendTo(socket: Socket): (parts: readonly Uint8Array[]) => void {
    const waiting: Uint8Array[] = []
    const goOn = () => {
      const piece = waiting[0]
      if (!piece) return
      socket.write(piece, (error) => {
        if (error) return
        this.#moved += piece.length
        waiting.shift()
        goOn()
      })
    }
    return (parts) => {
      if (waiting.length === 0 && parts.every(({ length }) => length <= PIECE_BYTES)) {
        socket.cork()
        for (const part of parts) socket.write(part)
        socket.uncork()
        return
      }
      const isMoving = waiting.length > 0
      for (const part of parts)
        for (let place = 0; place < part.length; place += PIECE_BYTES)
          waiting.push(part.subarray(place, place + PIECE_BYTES))
      if (!isMoving) goOn()
    }
  }

  async #recover(wish: HelperStart, code: number | null, signal: NodeJS.Signals | null): Promise<void> {
    const lost = this.#wire
    this.#wire = undefined
    // With its display, every program of a session goes: that is no crash.
    if (!this.#ending && !(await isDisplayThere())) return this.#sessionOver()
    lost?.close('The desktop helper was lost')
    if (this.#ending) return
    const reason = signal === 'SIGKILL' ? 'killed' : code === 0 ? 'clean-exit' : 'crashed'
    for (const listener of this.#lost) listener({ type: 'helper', reason, exitCode: code ?? 1 })
    this.#respawn(wish)
  }

  #respawn(wish: HelperStart): void {
    const delay = respawnDelay(this.#respawns, Date.now())
    setTimeout(() => {
      if (this.#ending) return
      this.#respawns.push(Date.now())
      this.start(wish).catch((error: Error) => {
        if (error instanceof NoDisplayError) return this.#sessionOver()
        console.error(`[desktop] the helper did not start again: ${error.message}`)
        this.#respawn(wish)
      })
    }, delay)
  }

  /** Calls back once the helper has been silent for too long; returns how to stop that. */
  #whenSilent(act: () => void): () => void {
    let moved = this.#moved
    const timer = setInterval(() => {
      const lately = this.#moved - moved
      moved = this.#moved
      if (lately >= ON_ITS_WAY_BYTES) return
      clearInterval(timer)
      act()
    }, CALL_LIMIT_MS)
    return () => clearInterval(timer)
  }

  /** Calls start in the order in which they are made. Nobody has to await the answer. */
  readonly ask: HelperWire['ask'] = (name, ...args) => {
    const answer = new Promise<never>((resolve, reject) => {
      let expired = false
      const expire = () => {
        expired = true
        this.#checkLife()
        reject(new Error(`The desktop did not answer "${name}"`))
      }
      const stopWaiting = UNLIMITED.has(name) ? () => {} : this.#whenSilent(expire)
      const call = () => {
        if (expired) return
        this.#wire!.ask(name, ...args)
          .then(resolve as never, reject)
          .finally(stopWaiting)
      }
      if (this.#wire) call()
      else this.#waiting.push(call)
    })
    answer.catch(() => {})
    return answer
  }

  /** One call can take long. A helper that answers none any more is as good as lost. */
  #checkLife(): void {
    const child = this.#child
    if (!this.#wire || this.#stopChecking) return
    this.#stopChecking = this.#whenSilent(() => {
      console.error('[desktop] the helper answers nothing any more and is started again')
      child?.kill('SIGKILL')
      this.#stopChecking = undefined
    })
    this.#wire.ask('screen.look').then(
      () => {
        this.#stopChecking?.()
        this.#stopChecking = undefined
      },
      () => {},
    )
  }

  /** Ends the helper and waits, without running anything else of ours, until it has let go of shortcuts and windows. */
  endNow(): void {
    this.#ending = true
    this.#ahead?.kill('SIGKILL') // It holds nothing yet.
    const child = this.#child
    if (!child?.pid) return
    ;(child.stdio[3] as Socket).destroy()
    for (let waited = 0; waited < END_LIMIT_MS; waited += 10) {
      if (hasLetGo(child.pid)) return
      sleepSync(10)
    }
    child.kill('SIGKILL')
  }
}
