import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'

let display: TestDisplay

beforeAll(async () => {
  display = await startTestDisplay()
  const large = ['-f', 'RESOURCE_MANAGER', '8s', '-set', 'RESOURCE_MANAGER', 'Xft.dpi:\t144\n']
  await display.run('xprop', '-root', ...large)
})
afterAll(() => display?.stop())

it('counts screen, windows and pages in the same points when the user has enlarged all text', async () => {
  const desktop = display.createDesktop()
  await desktop.app.ready()
  const { workArea } = desktop.screen.lastLook.primary
  expect(workArea).toEqual({ x: 0, y: 0, width: 960, height: 600 })
  const window = desktop.windows.create('overlay', { bounds: workArea })
  void window.loadUrl('data:text/html,<p>large')
  await window.show()
  await until(async () => expect(await window.evaluate('[innerWidth, innerHeight]')).toEqual([960, 600]))

  // Enlarged, a common window may want more than the screen has.
  const least = { width: 1200, height: 800, minWidth: 1000, minHeight: 700 }
  const common = desktop.windows.create('settings', { ...least, title: '', background: '#000000', material: 'none' })
  void common.loadUrl('data:text/html,<p>common')
  await common.show()
  await until(async () => expect(await common.evaluate('[innerWidth, innerHeight]')).toEqual([960, 564]))
})
