import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../test/virtual-display.ts'

let display: TestDisplay
beforeAll(async () => {
  display = await startTestDisplay()
  const folder = join(display.home, '.config/Vellumate')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'settings.json'), JSON.stringify({ globalShortcut: 'Ctrl+Alt+V' }))
})
afterAll(() => display.stop())

function start(env: NodeJS.ProcessEnv = {}) {
  const script = spawn(process.execPath, ['scripts/start.mjs'], { env: { ...process.env, ...env } })
  let said = ''
  for (const output of [script.stdout, script.stderr]) output.on('data', (text) => (said += String(text)))
  return { said: () => said, ended: once(script, 'exit'), end: () => script.kill() }
}

it('says in the terminal how the program is opened and ended, or why it cannot start, and nothing else', async () => {
  const first = start()
  await until(() => expect(first.said()).toContain('Ctrl+C'))
  const second = start()
  await second.ended
  expect(second.said()).toBe('Vellumate was running already.\n')
  first.end()
  expect(await first.ended).toEqual([0, null])
  expect(first.said()).toBe('Vellumate is running. Ctrl+Alt+V opens it.\nCtrl+C ends it.\n')

  const blind = start({ DISPLAY: ':987' })
  expect(await blind.ended).toEqual([1, null])
  expect(blind.said()).toBe('Vellumate found no display to show itself on.\n')
})
