import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { actUntil, until } from './until.ts'
import { appFolders } from '../platform/folders.ts'
import { startCloud, type StandInCloud } from './cloud/start-cloud.ts'
import { freePort } from './free-port.ts'
import { RunningProgram } from './running-program.ts'
import { startTestDisplay, type TestDisplay } from './virtual-display.ts'

/** The button that signs in; nothing else in the settings of someone without an account has this colour. */
const ACCENT = '#c6f432'

let cloud: StandInCloud
let display: TestDisplay
let program: RunningProgram

const keys = (...names: string[]) => display.run('xdotool', 'key', ...names)
const type = (text: string) => display.run('xdotool', 'type', text)
const front = () => display.run('xdotool', 'getactivewindow', 'getwindowname')

beforeAll(async () => {
  cloud = await startCloud()
  display = await startTestDisplay()
  process.env.VELLUMATE_RENDERER_PORT = String(await freePort())
  process.env.VELLUMATE_CLOUD_STAND_IN = cloud.address
  mkdirSync(appFolders().data, { recursive: true })
  writeFileSync(join(appFolders().data, 'settings.json'), JSON.stringify({ settingsVersion: 12, hasOnboarded: true }))
  program = await RunningProgram.start()
})
afterAll(async () => {
  await program?.quit()
  await display?.stop()
  await cloud?.close()
})

it('creates an account in the settings, with the keyboard', async () => {
  // A press in the moment in which the keyboard changes is lost.
  await actUntil(
    () => keys('ctrl+shift+v'),
    async () => expect(await front()).toBe('Vellumate'),
    5000,
  )
  await actUntil(
    () => keys('ctrl+comma'),
    async () => expect(await front()).toBe('Vellumate Settings'),
    2000,
  )
  await until(async () => expect(await display.shows(ACCENT)).toBe(true))
  await keys('Tab', 'Tab', 'Tab', 'Return')
  await type('ada@example.com')
  await keys('Tab')
  await type('correct horse')
  // Past the form: "New here? Create an account", which turns the button behind it.
  await keys('Tab', 'space', 'Tab', 'Return')

  await until(() => expect(cloud.accounts.find('ada@example.com')).toBeTruthy())
  const { uid } = cloud.accounts.find('ada@example.com')!
  await until(() =>
    expect(cloud.fields(`users/${uid}`)).toMatchObject({ email: 'ada@example.com', displayName: 'ada' }),
  )
  expect(program.log).not.toContain('correct horse')
})
