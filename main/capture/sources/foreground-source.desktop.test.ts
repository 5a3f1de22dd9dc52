import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../../../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../../../test/virtual-display.ts'
import {
  getForegroundSourceAsync,
  getLastExternalSource,
  getSourceOfCopy,
  isOwnAppSource,
} from './foreground-source.ts'

let display: TestDisplay

beforeAll(async () => {
  display = await startTestDisplay()
})
afterAll(() => display?.stop())

/** Looks until the system says that this title is in front. */
const inFront = (title: string) =>
  until(async () => {
    const source = await getForegroundSourceAsync()
    expect(source.windowTitle).toBe(title)
    return source
  })

it('tells which window the user works in, and knows its own', async () => {
  display.open('xterm', '-T', 'Build | terminal')
  const terminal = await inFront('Build | terminal')
  expect(terminal).toMatchObject({ appName: 'xterm', appPath: '/usr/bin/xterm', bundleId: null, sourceUrl: null })

  await display.openTextField()
  expect(await inFront('Another program')).toMatchObject({ appName: expect.stringMatching(/^gjs/) })

  const terminalWindow = await display.run('xdotool', 'search', '--name', 'terminal$')
  await getForegroundSourceAsync()
  await display.run('xdotool', 'windowactivate', '--sync', terminalWindow)
  // However short the time since somebody asked.
  expect(await getSourceOfCopy()).toEqual(terminal)

  // The process of our own windows runs another program through a link of this name.
  const link = join(display.home, 'vellumate')
  symlinkSync('/usr/bin/xterm', link)
  display.open(link, '-T', 'Shelf')
  expect(isOwnAppSource(await inFront('Shelf'), { name: 'Vellumate', execPath: process.execPath })).toBe(true)
  expect(getLastExternalSource()).toEqual(terminal)
})
