// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watchMessages } from './spoken-messages.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('says what appears in live regions, once, and nothing else', async () => {
  const said: string[] = []
  document.hasFocus = () => true
  document.body.innerHTML = '<div id="toast" role="status"></div><p id="text"></p>'
  watchMessages((text) => said.push(text))
  const show = async (id: string, html: string) => {
    document.getElementById(id)!.innerHTML = html
    await vi.advanceTimersByTimeAsync(1000)
  }
  const moved = '<span>Moved  to\nRecently Deleted</span><button>Undo</button><button><svg></svg></button>'
  await show('toast', moved)
  await show('toast', `${moved}<i aria-hidden="true">3 s</i>`)
  await show('toast', '')
  await show('toast', '<button>Copy</button>')
  await show('toast', 'Kept')
  await show('text', 'Only text')
  await show('text', '<form><p role="alert">Wrong <b>password</b>.</p></form>')
  expect(said).toEqual(['Moved to Recently Deleted. Undo', 'Kept', 'Wrong password.'])

  document.hasFocus = () => false
  await show('toast', 'Said to nobody')
  expect(said).toHaveLength(3)
})
