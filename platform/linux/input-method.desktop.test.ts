import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'
import { createLinuxDesktop } from './linux-desktop.ts'

const PAGE = `<input><script>
const field = document.querySelector('input')
addEventListener('keydown', (event) => {
  if (event.target === field) return
  field.focus()
  event.preventDefault()
  webkit.messageHandlers.repeatKey.postMessage(event.key)
})</script>`

let display: TestDisplay

beforeAll(async () => {
  display = await startTestDisplay()
  // The toolkit's own: it writes Cyrillic letters for Latin keys.
  process.env.GTK_IM_MODULE = 'cyrillic_translit'
})
afterAll(() => display?.stop())

it('gives the input method also the key that takes the user to a field', async () => {
  const desktop = createLinuxDesktop()
  await desktop.app.ready()
  const window = desktop.windows.create('overlay', { bounds: desktop.screen.lastLook.primary.workArea })
  const loaded = new Promise<void>((resolve) => window.once('page-loaded', resolve))
  void window.loadUrl(`data:text/html,${encodeURIComponent(PAGE)}`)
  await loaded
  await window.show()
  await until(async () => expect(await window.evaluate('document.hasFocus()')).toBe(true))
  await display.run('xdotool', 'type', '--delay', '100', 'da')
  await until(async () => expect(await window.evaluate('document.querySelector("input").value')).toBe('да'))
})
