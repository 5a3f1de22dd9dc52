import { setTimeout } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { until } from '../../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'

let display: TestDisplay

beforeEach(async () => {
  display = await startTestDisplay()
})
afterEach(() => display?.stop())

/** A page in front that goes to its field at the first key, as the shelf does. */
async function openPage(script: string) {
  const desktop = display.createDesktop()
  await desktop.app.ready()
  const window = desktop.windows.create('overlay', { bounds: desktop.screen.lastLook.primary.workArea })
  const loaded = new Promise<void>((resolve) => window.once('page-loaded', resolve))
  const page = `<input><script>
    const field = document.querySelector('input')
    addEventListener('keydown', (event) => {
      if (event.target === field) return
      field.focus()
      ${script}
    })</script>`
  void window.loadUrl(`data:text/html,${encodeURIComponent(page)}`)
  await loaded
  await window.show()
  await until(async () => expect(await window.evaluate('document.hasFocus()')).toBe(true))
  return window
}

it('gives the input method also the key that takes the user to a field, and the next ones after it', async () => {
  // The toolkit's own: it writes Cyrillic letters for Latin keys.
  process.env.GTK_IM_MODULE = 'cyrillic_translit'
  const window = await openPage(`
    event.preventDefault()
    webkit.messageHandlers.keys.postMessage('in a field')
    setTimeout(() => webkit.messageHandlers.keys.postMessage('again'), 300)`)
  await display.run('xdotool', 'type', '--delay', '20', 'dogma')
  await until(async () => expect(await window.evaluate('document.querySelector("input").value')).toBe('догма'))
})

it('goes on drawing when a field has the focus and no input method runs at the X server', async () => {
  process.env.GTK_IM_MODULE = 'xim'
  await openPage('setTimeout(() => (document.body.style.background = "#12ab34"), 200)')
  await display.run('xdotool', 'key', 'd')
  await until(async () => expect(await display.shows('#12ab34')).toBe(true))
})

it('types nothing behind later letters that the page has left alone, and knows that a hidden window is in no field', async () => {
  process.env.GTK_IM_MODULE = 'cyrillic_translit'
  const window = await openPage(`
    event.preventDefault()
    webkit.messageHandlers.keys.postMessage('in a field')
    webkit.messageHandlers.keys.postMessage('again')`)
  const value = () => window.evaluate('document.querySelector("input").value')
  // As it is told of the last search when the next one begins.
  await window.evaluate(`webkit.messageHandlers.keys.postMessage('in a field')`)
  await window.hide()
  await window.show()
  await until(async () => expect(await window.evaluate('document.hasFocus()')).toBe(true))
  await display.run('xdotool', 'type', '--delay', '20', 'dom')
  await until(async () => expect(await value()).toBe('дом'))

  await window.evaluate(`document.activeElement.blur() || webkit.messageHandlers.keys.postMessage('elsewhere')`)
  await window.evaluate(`addEventListener('keydown', (event) => {
    event.stopImmediatePropagation()
    for (const end = Date.now() + 300; Date.now() < end; );
    setTimeout(() => {
      document.querySelector('input').select()
      webkit.messageHandlers.keys.postMessage('in a field')
      webkit.messageHandlers.keys.postMessage('done')
    })
  }, { capture: true, once: true })`)
  await display.run('xdotool', 'type', '--delay', '20', 'dom')
  await until(async () => expect(await value()).toMatch(/м/))
  await setTimeout(500)
  expect(await value()).toBe('ом')
})
