import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PasteQueueState } from '../../../packages/shared/vellumate-api.ts'
import { startPages } from '../../../test/page-fixture.ts'
import { sampleClips } from '../../../test/sample-library.ts'
import { summariseTransfers } from './transfer-summary.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

async function openShelf(options: Parameters<typeof pages.open>[0] = {}) {
  const opened = await pages.open(options)
  const card = (place: number) => opened.page.locator('.clip-card').nth(place)
  await card(0).waitFor()
  return { ...opened, card, button: (name: string) => opened.page.getByRole('button', { name, exact: true }) }
}

test('the selection bar acts on the selected clips in their order, and keeps them when that failed', async () => {
  const { page, core, push, card, button, close } = await openShelf({ settings: { copyOnClick: false } })
  await card(2).click()
  await card(0).click({ modifiers: ['Control'] })
  await card(1).click({ modifiers: ['Control'] })
  await page.getByText('3 selected').waitFor()
  // Taken out again, the clip must not be acted on as the selected one.
  await card(1).click({ modifiers: ['Control'] })
  await page.getByText('2 selected').waitFor()

  core.answers = { 'clipboard:pasteMany': () => ({ ok: false, error: 'The clipboard is busy.' }) }
  await button('Copy all').click()
  await page.getByText('The clipboard is busy.').waitFor()
  await page.getByText('2 selected').waitFor()
  core.answers = {}
  await button('Copy all').click()
  await page.getByText('2 clips copied to clipboard').waitFor()
  expect(core.callsOf('clipboard:pasteMany').at(-1)).toEqual([['clip-2', 'clip-0'], '\n', false])
  expect(await button('Copy all').count()).toBe(0)

  await card(3).click()
  await card(4).click({ modifiers: ['Control'] })
  // A new copy is none of the selected ones, not even when the shelf comes again.
  await push('clipboard:new', { ...sampleClips(1)[0]!, id: 'new', createdAt: Date.now() + 1000 })
  await push('overlay:visibility', false)
  await push('overlay:visibility', true)
  await button('Add to queue').click()
  await page.getByText('Added 2 to queue').waitFor()
  expect(core.callsOf('queue:add')).toEqual([[['clip-3', 'clip-4']]])
  await close()
})

test('the queue is pasted on, put in order, emptied and told of', async () => {
  let queue: PasteQueueState = { ids: ['clip-1', 'clip-5', 'clip-3'], position: 1, total: 3, canUndo: false }
  const { page, core, push, button, close } = await openShelf({ answers: { 'queue:get': () => queue } })
  await button('1 of 3').click()
  const rows = page.getByRole('dialog', { name: 'Paste queue' }).getByRole('listitem')
  await expect.poll(() => rows.allInnerTexts()).toEqual(['https://typography.example/articles/grid', 'Sensitive clip', 'Image 1280 × 800']) // prettier-ignore
  await rows.nth(1).getByRole('button', { name: 'Move up' }).click()
  expect(core.callsOf('queue:reorder')).toEqual([[['clip-5', 'clip-1', 'clip-3']]])
  expect(await rows.nth(2).getByRole('button', { name: 'Move down' }).isDisabled()).toBe(true)

  const before = await rows.first().boundingBox()
  await rows.first().getByRole('button', { name: 'Remove from queue' }).click()
  queue = { ids: ['clip-3'], position: 3, total: 3, canUndo: true }
  await push('queue:updated', queue)
  await expect.poll(() => rows.count()).toBe(1)
  // So that the next press of a resting pointer meets the next clip.
  expect(await rows.first().boundingBox()).toEqual(before)
  await rows.getByRole('button', { name: 'Remove from queue' }).click()
  await rows.first().waitFor({ state: 'detached' })
  await button('Paste next').click()
  await button('Undo last paste').click()
  expect(core.calls.slice(-2).map(({ channel }) => channel)).toEqual(['queue:pasteNext', 'queue:undo'])
  await push('queue:updated', { ids: [], position: 0, total: 0, canUndo: true })
  await button('Paste next').waitFor({ state: 'detached' })
  await close()
})

test('sums up the files under way, then those that have arrived', () => {
  const upload = (loaded: number, total: number, doneAt?: number) => ({
    phase: 'upload' as const,
    loaded,
    total,
    doneAt,
  })
  const sum = (...entries: ReturnType<typeof upload>[]) => summariseTransfers(entries, 5000)
  expect(sum(upload(40, 100), upload(10, 100), upload(9, 9, 4900))).toEqual({ phase: 'upload', files: 2, percent: 25 })
  expect(sum(upload(0, 0))).toMatchObject({ percent: 100 })
  expect(sum(upload(9, 9, 4900), upload(9, 9, 3000))).toEqual({ phase: 'done', files: 1 })
  expect(sum()).toBeNull()
})

test('work under way is told while it lasts, and a withdrawn upload is not', async () => {
  const { page, push, close } = await openShelf()
  await push('ai:captionProgress', {
    state: 'running',
    remaining: 3,
    total: 12,
    done: 9,
    pausedUntil: 0,
    lastError: null,
  })
  await push('file:progress', { id: 'a', phase: 'download', loaded: 5, total: 10 })
  await page.getByText('Captioning 9/12 images · 75%').waitFor()
  await page.getByText('Downloading · 50%').waitFor()
  await push('file:progress', { id: 'a', phase: 'download', loaded: 10, total: 10 })
  await page.getByText('1 file transferred').waitFor()
  await page.getByText('1 file transferred').waitFor({ state: 'detached' })
  await push('file:progress', { id: 'b', phase: 'upload', loaded: 5, total: 10 })
  await page.getByText('Uploading · 50%').waitFor()
  await push('file:progress', { id: 'b', phase: 'upload', loaded: 5, total: 10, clear: true })
  await page.getByText('Uploading').waitFor({ state: 'detached' })
  await close()
})

test('tips come one at a time, and none comes back', async () => {
  const { page, core, button, close } = await openShelf({
    clips: sampleClips(20),
    settings: { detectSensitiveContent: false, shownTips: ['snippet'] },
  })
  await page.getByText('Search all 20+ clips instantly').waitFor()
  await button('Got it').click()
  await page.getByText('Grab several clips at once — Ctrl-click').waitFor()
  await button('Dismiss tip').click()
  await button('Turn on').click()
  await page.getByText('20 clips · searchable').waitFor()
  expect(core.callsOf('settings:update')).toEqual([
    [{ shownTips: ['snippet', 'search'] }],
    [{ shownTips: ['snippet', 'search', 'multi'] }],
    [{ detectSensitiveContent: true }],
    [{ shownTips: ['snippet', 'search', 'multi', 'sensitive'] }],
  ])
  await close()
})

test('filters narrow the shelf by kind and device, and both are taken back', async () => {
  const { page, core, button, close } = await openShelf({
    answers: {
      'clipboard:devices': () => [
        { deviceId: 'm1', deviceName: 'studio (darwin)', platform: 'darwin', count: 1204, lastUsedAt: 1 },
      ],
    },
  })
  const entry = (name: string) => page.getByRole('menuitemradio', { name })
  const filters = () => core.callsOf('clipboard:search').at(-1)?.[0]
  await button('Filter by device: All devices').click()
  await entry('studio').waitFor()
  expect(await page.getByRole('menuitemradio').allInnerTexts()).toEqual(['All devices', 'studio\nMac · 1,204', 'Mac', 'Apple devices', 'Computers']) // prettier-ignore
  await entry('Apple devices').click()
  await expect.poll(filters).toMatchObject({ devicePlatforms: ['darwin', 'ios'] })
  await button('Filter by content type: All types').click()
  await entry('Logs').click()
  await expect.poll(filters).toMatchObject({ devicePlatforms: ['darwin', 'ios'], kind: 'log' })
  await button('Filter by device: Apple devices').click()
  await entry('All devices').click()
  await expect.poll(async () => (filters() as { devicePlatforms?: string[] }).devicePlatforms).toBeUndefined()
  await close()
})
