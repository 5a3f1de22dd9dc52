import { copyFileSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { actUntil, until } from './until.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { appFolders } from '../platform/folders.ts'
import { startVirtualDisplay } from '../scripts/virtual-display.mjs'
import { freePort } from './free-port.ts'
import { RunningProgram } from './running-program.ts'
import { startTestDisplay, type TestDisplay } from './virtual-display.ts'

const SETTINGS = { settingsVersion: 12, hasOnboarded: true, osTextExpansion: true }
/** The card of a copied colour shows it, which nothing else on the screen does. */
const COLOUR = '#12e4a7'

let display: TestDisplay
let program: RunningProgram
let field: { text(): string }
const ids: Record<string, string> = {}

const keys = (...names: string[]) => display.run('xdotool', 'key', ...names)
const type = (text: string) => display.run('xdotool', 'type', text)
const expectInFront = async (name: string) =>
  expect(await display.run('xdotool', 'getactivewindow', 'getwindowname')).toBe(name)
const expectFront = (name: string) => until(() => expectInFront(name))
const dataFile = (...names: string[]) => join(appFolders().data, ...names)

/** While the program still puts something right, it may not hear the shortcut. */
const openShelf = () =>
  actUntil(
    () => keys('ctrl+shift+v'),
    () => expectInFront('Vellumate'),
  )
/** Leaves the shelf. Its page may not have come so far as to hear the first key. */
const dismiss = () =>
  actUntil(
    () => keys('Escape'),
    () => expectInFront('Another program'),
  )

/** What stands in the other program's field before long; leaves it empty. */
async function expectPasted(text: string): Promise<void> {
  await until(() => expect(field.text()).toBe(text))
  await expectFront('Another program')
  await keys('ctrl+a', 'BackSpace')
  await until(() => expect(field.text()).toBe(''))
}

/** Types a text into the other program and copies it there. */
async function copy(text: string): Promise<void> {
  const stored = () => [...program.log.matchAll(/stored (\S+) .* from gjs/g)].map(([, id]) => id!)
  const before = stored().length
  await type(text)
  await until(() => expect(field.text()).toBe(text))
  await keys('ctrl+a', 'ctrl+c')
  await until(() => expect(stored()).toHaveLength(before + 1))
  ids[text] = stored().at(-1)!
  await expectPasted(text)
}

const helperPid = () => display.run('pgrep', '-P', String(program.process.pid), '-x', 'vellumate')

/** Picks an entry of the tray's menu over the session bus, as desktops do. */
async function pickFromTray(label: string): Promise<void> {
  const call = (owner: string, path: string, method: string, ...args: string[]) =>
    display.run('gdbus', 'call', '--session', '--dest', owner, '--object-path', path, '--method', method, '--', ...args)
  const askBus = (method: string, ...args: string[]) =>
    call('org.freedesktop.DBus', '/org/freedesktop/DBus', `org.freedesktop.DBus.${method}`, ...args)
  const names = (await askBus('ListNames')).match(/:\d+\.\d+/g)!
  const pids = await Promise.all(names.map((name) => askBus('GetConnectionUnixProcessID', name).catch(() => '')))
  const helper = await helperPid()
  const owner = names[pids.findIndex((pid) => pid === `(uint32 ${helper},)`)]!
  const menu = (method: string, ...args: string[]) =>
    call(owner, '/org/ayatana/NotificationItem/vellumate/Menu', `com.canonical.dbusmenu.${method}`, ...args)
  const [, id] = new RegExp(`\\((\\d+), \\{[^}]*'label': <'${label}'>`).exec(await menu('GetLayout', '0', '-1', '[]'))!
  await menu('Event', id!, 'clicked', '<0>', '0')
}

beforeAll(async () => {
  display = await startTestDisplay({ bus: true })
  process.env.VELLUMATE_RENDERER_PORT = String(await freePort())
  const library = new ClipboardDatabase()
  library.createSnippet({ trigger: ';bye', body: 'Kind regards, Ann' })
  library.close()
  writeFileSync(dataFile('settings.json'), JSON.stringify(SETTINGS))
  field = await display.openTextField()
  program = await RunningProgram.start()
})
afterEach(({ task }) => {
  if (task.result?.state === 'fail') console.log(program.log, readFileSync(dataFile('logs/overlay.log'), 'utf8'))
})
afterAll(async () => {
  await program?.quit()
  await display?.stop()
})

it('finds what was copied and pastes it where the user works', async () => {
  for (const text of ['a bicycle', 'two loaves of bread', COLOUR]) await copy(text)
  await keys('ctrl+shift+v')
  await expectFront('Vellumate')
  await until(async () => expect(await display.shows(COLOUR)).toBe(true))
  // Nobody waits for the paste before typing on.
  await display.run('xdotool', 'type', '--args', '1', 'loaves', 'key', 'Return', 'type', ', and More')
  await expectPasted('two loaves of bread, and More')
})

it('copies the selected card with Ctrl+C, which changes nothing where there is nothing to copy', async () => {
  const clipboard = () => until(() => display.run('xclip', '-selection', 'clipboard', '-o'))
  await keys('ctrl+shift+v')
  await expectFront('Vellumate')
  await until(async () => expect(await display.shows(COLOUR)).toBe(true))
  const before = await clipboard()
  await keys('Right', 'ctrl+c')
  await until(async () => expect(await clipboard()).not.toBe(before))
  const copied = await clipboard()
  await openShelf()
  await keys('ctrl+f', 'ctrl+c')
  await dismiss()
  expect(await clipboard()).toBe(copied)
  // Back to the order that the next tests count on.
  await keys('ctrl+shift+v')
  await expectFront('Vellumate')
  await until(async () => expect(await display.shows(COLOUR)).toBe(true))
  await keys('Right', 'ctrl+c')
  await until(async () => expect(await clipboard()).toBe(before))
})

it('pastes clips by their numbers, each in its turn, and opens the shelf after them, while the keys are still held', async () => {
  const hold = ['keydown', 'ctrl', 'keydown', 'shift', 'key', '3', 'key', '1']
  await display.run('xdotool', ...hold, 'keyup', 'shift', 'keyup', 'ctrl', 'type', ' typed on ')
  await display.run('xdotool', ...hold, 'sleep', '0.1', 'key', '2', 'sleep', '0.15', 'key', 'v')
  await expectFront('Vellumate').finally(() => display.run('xdotool', 'keyup', 'shift', 'keyup', 'ctrl'))
  await dismiss()
  await expectPasted(`a bicycletwo loaves of bread typed on a bicycletwo loaves of bread${COLOUR}`)
})

it('shows the shelf at a second launch', async () => {
  expect(await new RunningProgram().ended).toBe(0)
  await expectFront('Vellumate')
  await dismiss()
})

it('opens neither its folders nor a debugger to others', async () => {
  for (const folder of [appFolders().data, join(display.home, '.cache/vellumate')])
    expect(statSync(folder).mode & 0o077).toBe(0)
  program.process.kill('SIGUSR1')
  // It answers a launch only after the signal.
  expect(await new RunningProgram().ended).toBe(0)
  await dismiss()
  expect(program.log).not.toContain('Debugger')
})

it('puts a snippet right where its trigger was while the user types on, and once from the shelf', async () => {
  await display.run('xdotool', 'type', '--delay', '50', 'Yes! ;bye and More. ')
  await expectPasted('Yes! Kind regards, Ann and More. ')
  await type('Dear ')
  await keys('ctrl+shift+v')
  await expectFront('Vellumate')
  await type(';bye')
  await keys('Return')
  await expectPasted('Dear Kind regards, Ann')
})

it('expands snippets and hears its shortcut, also after its helper was killed', async () => {
  await type('Thanks! ;bye ')
  await expectPasted('Thanks! Kind regards, Ann ')
  process.kill(Number(await helperPid()), 'SIGKILL')
  await openShelf()
  await dismiss()
  await type(';bye ')
  await expectPasted('Kind regards, Ann ')
})

it('gives the keyboard back while it hangs, and hears its shortcuts once it is back', async () => {
  program.process.kill('SIGSTOP')
  try {
    await keys('ctrl+shift+v')
    await type('typed on')
    await expectPasted('typed on')
  } finally {
    program.process.kill('SIGCONT')
  }
  await openShelf()
  await dismiss()
  await keys('ctrl+shift+2', 'x')
  await expectPasted(`${COLOUR}x`)
})

it('quits from the tray, and of two new starts one goes on with the paste queue', async () => {
  await pickFromTray('Quit Vellumate')
  expect(await program.ended).toBe(0)
  const queue = { ids: [ids['a bicycle'], ids[COLOUR]], batchTotal: 2 }
  writeFileSync(dataFile('paste-queue.json'), JSON.stringify(queue))

  const starts = [new RunningProgram(), new RunningProgram()]
  const left = await Promise.race(starts.map((start) => start.ended.then(() => start)))
  expect(await left.ended).toBe(0)
  program = starts.find((start) => start !== left)!
  await program.ready()
  await keys('ctrl+shift+Return', 'ctrl+shift+Return')
  await expectPasted(`a bicycle${COLOUR}`)
})

it('brings a damaged library back from its backup', async () => {
  expect(await program.quit()).toBe(0)
  // On a busy machine the newest changes may still lie in a file beside it.
  new ClipboardDatabase().close()
  mkdirSync(dataFile('backups'), { recursive: true })
  copyFileSync(dataFile('vellumate.db'), dataFile('backups', 'vellumate-2026-01-01T00-00-00.db'))
  const damaged = readFileSync(dataFile('vellumate.db')).fill(7, 4096, 40_960)
  writeFileSync(dataFile('vellumate.db'), damaged)

  program = await RunningProgram.start()
  await expectFront('Vellumate database recovered')
  await keys('Return')
  await expectFront('Another program')
  await keys('ctrl+shift+2')
  await expectPasted('a bicycle')
})

it('ends with the desktop session of its user', async () => {
  // No other test may take its name when it ends: the program would look for it once more, and go on over there.
  const session = await startVirtualDisplay(undefined, `:${1000 + process.pid}`)
  vi.stubEnv('DISPLAY', session.display)
  vi.stubEnv('XDG_CONFIG_HOME', join(display.home, 'other'))
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(await freePort()))
  const other = await RunningProgram.start()
  session.stop()
  expect(await other.ended).toBe(0)
  // That is no crash.
  expect(existsSync(dataFile('logs/crash.log'))).toBe(false)
  vi.unstubAllEnvs()
})
