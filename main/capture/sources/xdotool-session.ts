import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { Limiter } from '../../core/limiter.ts'
import type { RunTool, ToolAnswer } from '../../core/processes.ts'

/** The last command of each question answers with this, which ends the answer. */
const END = /^xdotool version .*\n/m

/** It keeps almost a kilobyte of each question. Another one takes over before that is much. */
const MOST_QUESTIONS = 5000

let tool: ChildProcessWithoutNullStreams | undefined
let asked = 0
/** Its answers come in the order of the questions. */
const questions = new Limiter(1)

function start(): ChildProcessWithoutNullStreams {
  const started = spawn('xdotool', ['-'])
  const forget = () => {
    if (tool === started) tool = undefined
  }
  started.on('error', forget).on('close', forget)
  started.stdin.on('error', () => {})
  started.stderr.resume()
  // It ends with this process, which doesn't wait for it.
  started.unref()
  for (const pipe of [started.stdin, started.stdout, started.stderr]) (pipe as unknown as { unref(): void }).unref()
  return started
}

function ask(question: string, limit: number): Promise<ToolAnswer> {
  const session = (tool ??= start())
  const isLast = ++asked % MOST_QUESTIONS === 0
  return new Promise((resolve) => {
    let output = ''
    const settle = (ok: boolean) => {
      clearTimeout(timer)
      session.stdout.off('data', read)
      session.off('close', fail).off('error', fail)
      if (isLast) {
        tool = undefined
        session.stdin.end()
      }
      resolve({ ok, stdout: Buffer.from(ok ? output : '') })
    }
    const read = (piece: Buffer) => {
      output += String(piece)
      const end = END.exec(output)
      if (!end) return
      // A window's name may hold anything: what follows would be taken for the next answer.
      if (end.index + end[0].length < output.length) session.kill()
      output = output.slice(0, end.index)
      settle(true)
    }
    const fail = () => settle(false)
    const timer = setTimeout(() => session.kill('SIGKILL'), limit)
    session.stdout.on('data', read)
    session.once('close', fail).once('error', fail)
    session.stdin.write(`${question}\nversion\n`)
  })
}

/**
 * Lets one xdotool answer all questions. Starting a tool copies the memory tables of this process, for which everything
 * stops some milliseconds, and each copy of the user's asks three times who is in front. Not for pressing keys: it
 * looks at the keyboard's layout only when it starts.
 */
export const withXdotoolSession =
  (run: RunTool): RunTool =>
  (file, args, options) => {
    if (file !== 'xdotool') return run(file, args, options)
    return questions.run(() => ask(args.join(' '), options.limit))
  }
