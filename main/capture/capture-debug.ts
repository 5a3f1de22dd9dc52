import { appendFile } from 'node:fs'

/** Writes down what capture sees, never what was copied, when `VELLUMATE_DEBUG_CAPTURE` is set. */
export function debugCapture(line: () => string): void {
  if (!process.env.VELLUMATE_DEBUG_CAPTURE) return
  const entry = `[${new Date().toISOString()}] ${line()}\n`
  appendFile('/tmp/vellumate-capture-debug.log', entry, { mode: 0o600 }, () => {}) // Diagnostics never get in the way.
}
