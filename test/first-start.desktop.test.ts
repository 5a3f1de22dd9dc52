import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { noteRestoredBackup } from '../main/core/sync-progress.ts'
import { actUntil, until } from './until.ts'
import { freePort } from './free-port.ts'
import { RunningProgram } from './running-program.ts'
import { startTestDisplay, type TestDisplay } from './virtual-display.ts'

const WIZARD = '1152x792'
const SHELF = '1152x378'
/** "Skip tour", on every step but the first. */
const SKIP_TOUR = ['294', '810']

let display: TestDisplay
let program: RunningProgram
let field: { text(): string }

async function size(): Promise<string | undefined> {
  const shape = await display.run('xdotool', 'search', '--onlyvisible', '--name', '^Vellumate$', 'getwindowgeometry')
  return /Geometry: (\S+)/.exec(shape)?.[1]
}
const press = (key: string) => () => display.run('xdotool', 'key', key)

async function startAsNewUser() {
  program = await RunningProgram.start()
  await until(async () => expect(await size()).toBe(WIZARD))
}

beforeAll(async () => {
  display = await startTestDisplay()
  process.env.VELLUMATE_RENDERER_PORT = String(await freePort())
  field = await display.openTextField()
})
afterAll(async () => {
  await program?.quit()
  await display?.stop()
})

it('lets a new user copy something, see it land and paste it, also when they quit on the way', async () => {
  await startAsNewUser()
  // "Open at login" is on from the first start.
  await until(() => expect(readdirSync(join(display.home, '.config/autostart'))).toHaveLength(1))
  await actUntil(press('Return'), () => expect(program.log).toContain('[clipboard] stored'))
  expect(await program.quit()).toBe(0)

  await startAsNewUser()
  // The first step cannot be skipped, and its page may not have come so far as to hear the key that leaves it.
  await actUntil(
    async () => {
      await press('Return')()
      await display.run('xdotool', 'mousemove', ...SKIP_TOUR, 'click', '1')
    },
    async () => expect(await size()).toBe(SHELF),
    20_000,
  )
  await actUntil(press('Return'), () => expect(field.text()).toContain('Vellumate remembers everything you copy. 🎉'))
  // Later starts stay in the background, but for the one that a restored backup sets off.
  expect(await program.quit()).toBe(0)
  noteRestoredBackup()
  program = await RunningProgram.start()
  await until(async () => expect(await size()).toBe(SHELF))
})
