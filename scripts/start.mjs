import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { isModelThere } from './fetch-model.mjs'
import { ENVIRONMENT, NODE_FLAGS } from './launch.mjs'
import { showProgress } from './progress.mjs'
import { fail, root, runQuietly, setUp } from './setup.mjs'

const KEPT_LINES = 40
const LAST_LINES_MS = 50

await setUp()
// In a process of its own: what the tools take for it, 350 MB, would stay with this one for as long as the program runs.
if (!(await runQuietly('Building', process.execPath, [join(root, 'scripts/build.mjs')])))
  fail('The program could not be built.')

/** Developers see all that the program and the libraries of the desktop write; others what is for them. */
const isForDeveloper = Boolean(process.env.VELLUMATE_DEBUG || process.env.VELLUMATE_CAPTURE)
if (isForDeveloper && !isModelThere())
  console.log('Searches go by words; for searches by meaning run once: npm run fetch-model')

const env = { ...process.env, ...ENVIRONMENT }
const helpers = []
if (process.platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
  const { startSessionBus, startVirtualDisplay } = await import('./virtual-display.mjs')
  const screen = await startVirtualDisplay().catch(() =>
    fail('There is no display, and none could be made: install xvfb.'),
  )
  helpers.push(screen)
  env.DISPLAY = screen.display
  console.log(`No display here: Vellumate runs on a virtual one, ${screen.display}.`)
  if (!env.DBUS_SESSION_BUS_ADDRESS) {
    const bus = await startSessionBus().catch(() => undefined)
    if (bus) helpers.push(bus)
    env.DBUS_SESSION_BUS_ADDRESS = bus?.address
  }
}

const output = isForDeveloper ? 'inherit' : 'pipe'
const core = spawn(process.execPath, [...NODE_FLAGS, join(root, 'build/core.js'), ...process.argv.slice(2)], {
  stdio: ['inherit', output, output, 'ipc'],
  env,
})

let begin = () => {}
const starting = showProgress('Starting', new Promise((resolve) => (begin = resolve)))
let hasSpoken = false
/** Writes once nothing moves in the terminal any more. */
function say(text) {
  hasSpoken = true
  begin()
  void starting.then(() => console.log(text))
}
let isExplained = false
/** Sentences for the user begin with the name; only a failure is told that way. */
function explain(line) {
  isExplained = true
  say(line)
}
core.on('message', (sentence) => say(`${sentence}\nCtrl+C ends it.`))

/** What was kept from the terminal last, to be read when the program fails. */
const keptBack = []
for (const input of [core.stdout, core.stderr])
  if (input)
    createInterface({ input }).on('line', (line) => {
      if (line.startsWith('Vellumate ')) return explain(line)
      keptBack.push(line)
      if (keptBack.length > KEPT_LINES) keptBack.shift()
    })

// The terminal's Ctrl+C reaches the core by itself; this process only waits for it to end in order.
process.on('SIGINT', () => {})
for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => core.kill(signal))
// npm's shell passes no signal on: when npm is ended, only its going tells.
const parent = process.ppid
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === parent || core.kill(), 500).unref()
core.on('exit', (code) => {
  for (const helper of helpers) helper.stop()
  if (code === 0 && !hasSpoken && !isForDeveloper) say('Vellumate was running already.')
  begin()
  // The last lines may still be on their way.
  setTimeout(() => {
    if (code !== 0 && !isExplained) for (const line of keptBack) console.error(line)
    process.exit(code ?? 1)
  }, LAST_LINES_MS)
})
