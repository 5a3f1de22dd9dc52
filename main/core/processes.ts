import { spawn } from 'node:child_process'

interface ToolRun {
  /** Handed to the tool on standard input, which is closed after it. */
  input?: string | Uint8Array
  /** Milliseconds after which the tool is killed; 0 for none. */
  limit: number
  /** More output than this ends the run as a failure. */
  maxBytes?: number
  env?: NodeJS.ProcessEnv
}

export interface ToolAnswer {
  ok: boolean
  stdout: Buffer
}

const NOTHING: ToolAnswer = { ok: false, stdout: Buffer.alloc(0) }

export type RunTool = (file: string, args: readonly string[], run: ToolRun) => Promise<ToolAnswer>

/**
 * Asks a tool of the operating system. A missing tool, a failure and a time-out are alike: nothing was found out.
 * Arguments go to the tool as they are; no shell reads them.
 */
export const runTool: RunTool = (file, args, { input, limit, maxBytes = 16 * 1024 * 1024, env }) =>
  new Promise((resolve) => {
    const child = spawn(file, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true, env: env ?? process.env })
    const chunks: Buffer[] = []
    let bytes = 0
    let settled = false
    const settle = (answer: ToolAnswer) => {
      if (settled) return
      settled = true
      clearTimeout(timer)
      resolve(answer)
    }
    const giveUp = () => {
      child.kill('SIGKILL')
      settle(NOTHING)
    }
    const timer = limit > 0 ? setTimeout(giveUp, limit) : undefined
    child.on('error', () => settle(NOTHING))
    child.stdout.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes > maxBytes) giveUp()
      else chunks.push(chunk)
    })
    child.on('close', (code) => settle(code === 0 ? { ok: true, stdout: Buffer.concat(chunks) } : NOTHING))
    // A tool that ends without reading its input breaks the pipe; its exit code tells the rest.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  })

/** Which system the tools belong to, and how they are run: tests hand in answers of systems that they don't run on. */
export interface Tools {
  platform: NodeJS.Platform
  run: RunTool
}

export const systemTools: Tools = { platform: process.platform, run: runTool }
