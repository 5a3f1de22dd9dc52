import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { track } from '../core/analytics.ts'
import { textClip } from '../../test/library-fixture.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'

vi.mock('../core/analytics.ts', async (original) => ({ ...(await original<object>()), track: vi.fn(async () => {}) }))

let core: TestCore
beforeEach(() => {
  core = startCore()
  vi.useFakeTimers()
  vi.mocked(track).mockClear()
})
afterEach(() => {
  vi.useRealTimers()
  core.stop()
})

const titles = (items: { title: string }[]) => items.map(({ title }) => title)
const refined = () => core.told.filter(([, channel]) => channel === 'clipboard:searchRefined').map(([, , sent]) => sent)

it('refines only the newest first page, with clips found by meaning', async () => {
  core.library.upsertItem(textClip('train to the sea'))
  const { id } = core.library.upsertItem(textClip('railway timetable'))
  core.embeddingService.isReady.mockReturnValue(true)
  core.embeddingService.semanticMatches.mockImplementation(async () => [
    { ...core.library.getListItem(id)!, score: 0.6 },
  ])

  for (const [place, query] of ['t', 'tr', 'train'].entries()) {
    expect(titles(await core.ask('clipboard:search', { query }, 10, 0, place + 1))).toContain('train to the sea')
    await vi.advanceTimersByTimeAsync(100)
  }
  await core.ask('clipboard:search', { query: 'train' }, 10, 10)
  await core.ask('clipboard:search', { query: '  ' }, 10, 0)
  expect(refined()).toEqual([])
  await vi.advanceTimersByTimeAsync(600)
  expect(core.embeddingService.semanticMatches).toHaveBeenCalledOnce()
  expect(refined()).toEqual([{ requestId: 3, items: [expect.anything(), expect.objectContaining({ id })] }])
})

it('keeps what the library found, whatever kind of clip the words name', async () => {
  core.library.upsertItem(textClip('code of the front door'))
  core.embeddingService.isReady.mockReturnValue(true)
  await core.ask('clipboard:search', { query: 'code of' }, 10, 0, 1)
  await vi.advanceTimersByTimeAsync(300)
  expect(refined()).toEqual([{ requestId: 1, items: [expect.objectContaining({ title: 'code of the front door' })] }])
})

it('looks only for what stands beside a time by its meaning', async () => {
  core.embeddingService.isReady.mockReturnValue(true)
  for (const [place, query] of ['last week', 'the train from last week'].entries()) {
    await core.ask('clipboard:search', { query }, 10, 0, place + 1)
    await vi.advanceTimersByTimeAsync(300)
  }
  expect(core.embeddingService.semanticMatches.mock.calls).toEqual([['train', expect.anything(), 200]])
})

it('lets the first answer stand when the refinement fails or its page is gone', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  core.embeddingService.isReady.mockReturnValue(true)
  core.embeddingService.semanticMatches.mockRejectedValueOnce(new Error('the worker ended'))
  await core.ask('clipboard:search', { query: 'x' }, 10, 0, 1)
  await vi.advanceTimersByTimeAsync(300)
  expect(warn).toHaveBeenCalledOnce()

  await core.ask('clipboard:search', { query: 'x' }, 10, 0, 2)
  core.page.end()
  await vi.advanceTimersByTimeAsync(300)
  expect(core.embeddingService.semanticMatches).toHaveBeenCalledOnce()
  expect(refined()).toEqual([])
})

it('counts a burst of searches as one', async () => {
  for (const query of ['tea', ' coffee']) await core.ask('clipboard:search', { query })
  await core.ask('clipboard:search', { query: '' })
  await vi.advanceTimersByTimeAsync(600)
  // Neither what was searched for nor what was found.
  expect(track).toHaveBeenCalledExactlyOnceWith({ type: 'search_performed' })
})

it('looks for clips of other people where they are, if anybody shares', async () => {
  const filters = { query: '', collectionId: 'shared-with-me' }
  expect(await core.ask('clipboard:search', filters)).toEqual([])
  const search = vi.fn(() => Array.from({ length: 70 }, () => textClip('tea')))
  Object.assign(core.services.sharing, { isEnabled: () => true, search })
  expect(await core.ask('clipboard:search', filters, undefined, 10)).toHaveLength(50)
  expect(search).toHaveBeenCalledWith(filters)
})
