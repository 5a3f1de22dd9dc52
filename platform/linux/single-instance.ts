import { existsSync, mkdirSync, openSync, rmdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { dataRunFolder, runtimeFolder } from './runtime-folder.ts'

const ANSWER_LIMIT_MS = 2000
const MAX_MESSAGE = 1 << 20
/** Taking over a dead socket takes milliseconds: a mark as old as this was left by a process that was killed. */
const STALE_MARK_MS = 3000

const SOCKET = 'instance.sock'
/** The system takes no longer path for a socket. */
const MOST_BYTES = 107

/** Whether an instance runs, or was killed and left its socket behind. */
export const isClaimed = () => existsSync(join(dataRunFolder(), SOCKET))

/** Where the one program of a data folder listens. */
function socketPath(): string {
  const folder = dataRunFolder()
  const path = join(folder, SOCKET)
  // An open folder has a short name too, for as long as this program runs.
  return Buffer.byteLength(path) <= MOST_BYTES ? path : `/proc/self/fd/${openSync(folder, 'r')}/${SOCKET}`
}

/**
 * True when a running program took the arguments. One that is busy, or was stopped, takes them when it goes on: beside it
 * no second one may open the library.
 */
function handOver(path: string, argv: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path)
    let isThere = false
    socket.setTimeout(ANSWER_LIMIT_MS, () => {
      isThere = true
      console.log('Vellumate is running already, but does not answer now. If it stays so, end it and start it again.')
      socket.destroy()
    })
    socket.on('connect', () => socket.end(JSON.stringify(argv)))
    socket.on('data', () => (isThere = true))
    socket.on('error', () => {})
    socket.on('close', () => resolve(isThere))
  })
}

function listen(path: string, onSecondLaunch: (argv: string[]) => void): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.setTimeout(ANSWER_LIMIT_MS, () => socket.destroy())
    socket.on('data', (piece: string) => {
      text += piece
      if (text.length > MAX_MESSAGE) socket.destroy()
    })
    socket.on('error', () => {})
    socket.on('end', () => {
      socket.end('ok')
      try {
        const argv: unknown = JSON.parse(text)
        if (Array.isArray(argv)) onSecondLaunch(argv.map(String))
      } catch {
        // A connection without a message only checks that this instance runs.
      }
    })
  })
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(path, () => resolve(server))
  })
}

/** Only one of several that start at once may look at the socket and replace it. */
async function runExclusively<Answer>(path: string, work: () => Promise<Answer>): Promise<Answer> {
  const mark = `${path}.taking`
  for (;;) {
    try {
      mkdirSync(mark)
      break
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      // Gone by now, it may already be there again, as another one's.
      const madeAt = statSync(mark, { throwIfNoEntry: false })?.mtimeMs ?? Infinity
      if (Date.now() - madeAt > STALE_MARK_MS) rmSync(mark, { recursive: true, force: true })
      else await wait(10)
    }
  }
  try {
    return await work()
  } finally {
    rmdirSync(mark)
  }
}

/** Ends the claim to be the only instance. */
export type Release = () => void

/** Undefined when another instance runs; it has taken the arguments. */
export async function claimInstance(
  argv: readonly string[],
  onSecondLaunch: (argv: string[]) => void,
): Promise<Release | undefined> {
  const path = socketPath()
  if (await handOver(path, argv)) return undefined
  try {
    return await claim(path, argv, onSecondLaunch)
  } catch (error) {
    // A full disk takes no socket, and its user is to be told by a window, not in a terminal.
    const session = join(runtimeFolder(), SOCKET)
    if (session === path) throw error
    return claim(session, argv, onSecondLaunch)
  }
}

const claim = (path: string, argv: readonly string[], onSecondLaunch: (argv: string[]) => void) =>
  runExclusively(path, async () => {
    if (await handOver(path, argv)) return undefined
    rmSync(path, { force: true })
    const server = await listen(path, onSecondLaunch)
    // The lock alone keeps no program running.
    server.unref()
    return () => {
      server.close()
      rmSync(path, { force: true })
    }
  })
