import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { builtPath } from '../platform/folders.ts'
import { ENVIRONMENT, NODE_FLAGS } from '../scripts/launch.mjs'

/** For what hangs, never for what is slow: the machine may have much else to do. */
const START_LIMIT_MS = 120_000

/** The built program as a process of its own, on the display and in the home that the environment names. */
export class RunningProgram {
  /** Everything it has printed. */
  log = ''
  readonly process: ChildProcess
  /** Its exit code, once it has ended. */
  readonly ended: Promise<number | null>
  readonly #kill = () => this.process.kill('SIGKILL')

  /** Answers at once; `ready` tells when the program can be used. */
  constructor(...args: string[]) {
    this.process = spawn(process.execPath, [...NODE_FLAGS, builtPath('core.js'), ...args], {
      env: { ...process.env, ...ENVIRONMENT },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    for (const output of [this.process.stdout!, this.process.stderr!])
      output.on('data', (text: Buffer) => (this.log += String(text)))
    this.ended = once(this.process, 'exit').then(([code]) => code as number | null)
    // Test runs that are cut short must leave nothing behind.
    process.once('exit', this.#kill)
    void this.ended.then(() => process.off('exit', this.#kill))
  }

  static async start(): Promise<RunningProgram> {
    const program = new RunningProgram()
    await program.ready()
    return program
  }

  async ready(): Promise<void> {
    const end = Date.now() + START_LIMIT_MS
    while (!this.log.includes('step: ready')) {
      if (this.process.exitCode !== null || Date.now() > end) throw new Error(`It did not start:\n${this.log}`)
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
  }

  /** Ends it as the system does at log-out. */
  quit(): Promise<number | null> {
    this.process.kill('SIGTERM')
    return this.ended
  }
}
