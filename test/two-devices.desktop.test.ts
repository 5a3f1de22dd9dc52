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
const EMAIL = 'ada@example.com'
const PASSWORD = 'correct horse'

let cloud: StandInCloud
const devices: Device[] = []

/** A desktop of its own with the program on it. The environment names one display at a time: each step sets its own. */
class Device {
  readonly env = { ...process.env }
  field!: { text(): string }

  constructor(
    readonly display: TestDisplay,
    readonly program: RunningProgram,
  ) {}

  static async start(): Promise<Device> {
    const display = await startTestDisplay()
    process.env.VELLUMATE_RENDERER_PORT = String(await freePort())
    process.env.VELLUMATE_CLOUD_STAND_IN = cloud.address
    mkdirSync(appFolders().data, { recursive: true })
    writeFileSync(join(appFolders().data, 'settings.json'), JSON.stringify({ settingsVersion: 12, hasOnboarded: true }))
    return new Device(display, await RunningProgram.start())
  }

  run(...command: [file: string, ...args: string[]]): Promise<string> {
    Object.assign(process.env, this.env)
    return this.display.run(...command)
  }
  keys = (...names: string[]) => this.run('xdotool', 'key', ...names)
  type = (text: string) => this.run('xdotool', 'type', text)
  front = () => this.run('xdotool', 'getactivewindow', 'getwindowname')

  /** Opens the settings from the shelf, and there the form that signs in. */
  async openSignIn(): Promise<void> {
    // A press in the moment in which the keyboard changes is lost.
    await actUntil(
      () => this.keys('ctrl+shift+v'),
      async () => expect(await this.front()).toBe('Vellumate'),
      5000,
    )
    await actUntil(
      () => this.keys('ctrl+comma'),
      async () => expect(await this.front()).toBe('Vellumate Settings'),
      2000,
    )
    await until(async () => expect(await this.display.shows(ACCENT)).toBe(true))
    await this.keys('Tab', 'Tab', 'Tab', 'Return')
    await this.type(EMAIL)
    await this.keys('Tab')
    await this.type(PASSWORD)
  }

  async openAnotherProgram(): Promise<void> {
    Object.assign(process.env, this.env)
    this.field = await this.display.openTextField()
    await until(async () => expect(await this.front()).toBe('Another program'))
  }
}

beforeAll(async () => {
  cloud = await startCloud()
  devices.push(await Device.start())
  devices.push(await Device.start())
})
afterAll(async () => {
  for (const { program } of devices) await program.quit()
  for (const { display } of devices.toReversed()) await display.stop()
  await cloud?.close()
})

it('pastes on one computer what was copied on the other', async () => {
  const [a, b] = devices as [Device, Device]
  await a.openSignIn()
  // Past the form: "New here? Create an account", which turns the button behind it.
  await a.keys('Tab', 'space', 'Tab', 'Return')
  await until(() => expect(cloud.accounts.find(EMAIL)).toBeTruthy())
  const { uid } = cloud.accounts.find(EMAIL)!
  await until(() => expect(cloud.fields(`users/${uid}/e2e/keywrap`)).toBeTruthy())
  await b.openSignIn()
  await b.keys('Return')
  await until(() => expect(cloud.documents.all().filter(({ name }) => name.includes('/devices/'))).toHaveLength(2))

  await a.openAnotherProgram()
  await b.openAnotherProgram()
  await a.type('copied here')
  await until(() => expect(a.field.text()).toBe('copied here'))
  await a.keys('ctrl+a', 'ctrl+c')
  await actUntil(
    () => b.keys('ctrl+a', 'ctrl+v'),
    () => expect(b.field.text()).toBe('copied here'),
    2000,
  )
  expect(JSON.stringify(cloud.documents.all())).not.toContain('copied here')
})
