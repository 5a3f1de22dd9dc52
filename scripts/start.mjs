import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { isModelThere } from './fetch-model.mjs'
import { ENVIRONMENT, NODE_FLAGS } from './launch.mjs'
import { fail, root, setUp } from './setup.mjs'

setUp()
const { buildStale } = await import('./build.mjs')
await buildStale().catch((error) => fail(`The program could not be built: ${error.message}`))

if (!isModelThere()) console.log('Searches go by words; for searches by meaning run once: npm run fetch-model')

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

const core = spawn(process.execPath, [...NODE_FLAGS, join(root, 'build/core.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env,
})
// The terminal's Ctrl+C reaches the core by itself; this process only waits for it to end in order.
process.on('SIGINT', () => {})
for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => core.kill(signal))
// npm's shell passes no signal on: when npm is ended, only its going tells.
const parent = process.ppid
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === parent || core.kill(), 500).unref()
core.on('exit', (code) => {
  for (const helper of helpers) helper.stop()
  process.exit(code ?? 1)
})
