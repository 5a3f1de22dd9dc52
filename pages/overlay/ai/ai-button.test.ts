import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPages } from '../../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

async function openAi(options: Parameters<typeof pages.open>[0] = {}) {
  const opened = await pages.open(options)
  const { page } = opened
  await page.locator('.clip-card').first().waitFor()
  const panel = page.getByRole('dialog')
  return { ...opened, panel, button: (name: string) => page.getByRole('button', { name, exact: true }) }
}

test('AI is offered, turned on, and then acts on the selected clip', async () => {
  const { page, core, panel, button, close } = await openAi({
    answers: { 'ai:action': (action) => (action === 'ocr' ? { ok: false, error: 'Only images.' } : { ok: true, text: 'Short.' }) }, // prettier-ignore
  })
  await button('Enable AI').click()
  await panel.getByRole('button', { name: 'Enable AI' }).click()
  await page.getByRole('menuitem', { name: 'Shorten' }).click()
  const answer = page.getByRole('textbox', { name: 'AI result (editable)' })
  await expect.poll(() => answer.inputValue()).toBe('Short.')
  expect(core.callsOf('ai:action')).toEqual([['shorten', 'clip-0', undefined]])

  await answer.press('End')
  await answer.press('Enter')
  expect(await answer.inputValue()).toBe('Short.\n')
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'detached' })
  expect(core.calls.map(({ channel }) => channel)).not.toContain('clipboard:paste')
  expect(core.callsOf('overlay:showAiPanel')).toHaveLength(1)
  expect(core.callsOf('overlay:restoreBounds')).toHaveLength(1)
  expect(core.callsOf('overlay:hide')).toEqual([])

  await button('AI actions (selected clip)').click()
  await page.getByRole('menuitem', { name: 'OCR image' }).click()
  await panel.getByRole('alert').waitFor()
  expect(await panel.innerText()).toContain('OCR image')
  await close()
})

test('an answer that comes while the shelf is closed is shown with the next opening, once', async () => {
  let answer = (_text: string) => {}
  const { page, push, panel, button, close } = await openAi({
    settings: { aiEnabled: true },
    answers: { 'ai:ask': () => new Promise((resolve) => (answer = (text) => resolve({ ok: true, text }))) },
  })
  const show = (visible: boolean) => push('overlay:visibility', visible)
  await page.getByRole('textbox', { name: 'Search clips' }).fill('how far is the moon')
  await button('Ask AI on your query').click()
  await panel.getByText('Working on your request…').waitFor()
  await show(false)
  await panel.waitFor({ state: 'detached' })
  answer('384,400 km')
  await show(true)
  await expect.poll(() => panel.getByRole('textbox').inputValue()).toBe('384,400 km')
  await show(false)
  await show(true)
  await page.getByRole('textbox', { name: 'Search clips' }).waitFor()
  expect(await panel.count()).toBe(0)
  await close()
})

test('a typed question is asked at once, one at a time, and its answer finds a closed panel again', async () => {
  let answer = (_text: string) => {}
  const { page, core, panel, button, close } = await openAi({
    settings: { aiEnabled: true },
    answers: {
      'ai:ask': () => new Promise((resolve) => (answer = (text) => resolve({ ok: true, text }))),
    },
  })
  await page.getByRole('textbox', { name: 'Search clips' }).fill(' how far is the moon ')
  await button('Ask AI on your query').click()
  await panel.getByText('Working on your request…').waitFor()
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'detached' })
  await page.getByRole('textbox', { name: 'Search clips' }).press('Control+Enter')
  answer('384,400 km')
  await expect.poll(() => panel.getByRole('textbox').inputValue()).toBe('384,400 km')
  expect(core.callsOf('ai:ask')).toEqual([['how far is the moon']])
  await close()
})
