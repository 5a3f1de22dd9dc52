import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { CaptionProgress } from '../../../packages/shared/vellumate-api.ts'
import type * as aiModule from './ai-complete.ts'
import { aiComplete, isAiQuotaError, isImageClipAiAction, type AiRequest } from './ai-complete.ts'
import { captionMetadata, ImageCaptioner, parseCaptionResponse, safeDownscale } from './image-captioner.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import { until } from '../../../test/until.ts'
import { clipTextForEnrich, SearchContextEnricher } from './search-context-enricher.ts'

const ask = vi.hoisted(() => vi.fn<(request: AiRequest) => Promise<string>>())
vi.mock('./ai-complete.ts', async (original) => ({
  ...(await original<typeof aiModule>()),
  aiComplete: ask,
}))

const place = libraryFolder()
const library = place.open()
afterAll(place.remove)

const realTimeout = setTimeout
const QUOTA = new Error('Daily AI limit reached')
const onUpdated = vi.fn()
let allowed = true
beforeEach(() => {
  allowed = true
  vi.useFakeTimers()
  ask.mockReset()
  onUpdated.mockReset()
  library['store'].db.exec('DELETE FROM clipboard_items')
})
afterEach(() => void vi.useRealTimers())
const common = { database: library, onUpdated, canRun: () => allowed }
const metadataOf = (id: string) => library.getItem(id)!.metadata

it('knows a refusal that time will heal', () => {
  const healing = ['RESOURCE_EXHAUSTED', 'error 429', 'Quota exceeded', 'rate-limit', 'AI limit reached']
  expect(healing.filter(isAiQuotaError)).toEqual(healing)
  expect(['error 4290', 'exceeded', 'internal'].filter(isAiQuotaError)).toEqual([])
  expect(['summarize', 'ocr', 'translate'].filter(isImageClipAiAction)).toEqual(['summarize', 'ocr'])
})

it('says how to get AI where no cloud is set up', async () => {
  const real = await vi.importActual<typeof aiModule>('./ai-complete.ts')
  expect(real.aiComplete).not.toBe(aiComplete)
  await expect(real.aiComplete({ action: 'ask' })).rejects.toThrow('sign in to use cloud AI')
})

describe('search contexts', () => {
  const enricher = new SearchContextEnricher()
  beforeEach(() => enricher.init(common))
  afterEach(() => enricher.dispose())

  it('are asked for one by one, with what is known of the clip', async () => {
    ask.mockResolvedValue('{"summary":"About cats","topics":["cats"]}')
    const metadata = { sourceWindowTitle: 'Pets', sourceUrl: 'https://example.com' }
    const { id } = library.upsertItem(textClip('x'.repeat(5000), { sourceApp: 'Safari', metadata }))
    const hidden = library.upsertItem(textClip('secret', { metadata: { sensitive: true } }))
    const binned = library.upsertItem(textClip('binned'))
    library.softDeleteItem(binned.id)
    const keys = ['8K7K-0000-ABCD-EFGH-JKMN', `https://a.example/s?id=x#k=${'k'.repeat(43)}`]
    const ids = keys.map((key) => library.upsertItem(textClip(`Keep this: ${key}`)).id)
    ids.push(library.upsertItem(textClip('shown openly: password = hunter2')).id)
    for (const clip of [...ids, id, id, hidden.id, binned.id, 'gone']) enricher.enqueue(clip)
    await vi.advanceTimersByTimeAsync(2000)
    enricher.enqueue(id)
    await vi.advanceTimersByTimeAsync(2000)
    expect(ask).toHaveBeenCalledExactlyOnceWith({
      action: 'enrich',
      text: 'x'.repeat(4000),
      instruction: 'source app: Safari\nurl: https://example.com',
    })
    expect(metadataOf(id).searchContext).toMatchObject({ source: 'cloud-ai', summary: 'About cats' })
    expect(library.search({ query: 'cats' })).toHaveLength(1)
    expect(onUpdated).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id }))
  })

  it('are not asked for later once the user has turned them off', async () => {
    allowed = false
    enricher.enqueue(library.upsertItem(textClip('copied before')).id)
    await vi.advanceTimersByTimeAsync(10)
    enricher.nudge(false)
    allowed = true
    enricher.nudge()
    await vi.advanceTimersByTimeAsync(2000)
    expect(ask).not.toHaveBeenCalled()
  })

  it('wait five minutes after a refusal for too much, unless nudged', async () => {
    ask.mockRejectedValue(QUOTA)
    const { id } = library.upsertItem(textClip('a note'))
    enricher.enqueue(id)
    await vi.advanceTimersByTimeAsync(299_000)
    expect(ask).toHaveBeenCalledTimes(1)
    await vi.advanceTimersByTimeAsync(2000)
    expect(ask).toHaveBeenCalledTimes(2)
    ask.mockRejectedValue(new Error('internal'))
    enricher.nudge()
    await vi.advanceTimersByTimeAsync(1000)
    expect(metadataOf(id)).toMatchObject({ searchContextError: 'internal', searchContextAttempts: 1 })
  })

  it('come to nothing when they arrive after the end', async () => {
    const { id } = library.upsertItem(textClip('a note'))
    ask.mockImplementation(async () => {
      enricher.dispose()
      return 'late'
    })
    enricher.enqueue(id)
    await vi.advanceTimersByTimeAsync(1000)
    expect(metadataOf(id).searchContext).toMatchObject({ source: 'heuristic' })
  })

  it('are made of the text that a clip shows', () => {
    const clip = library.upsertItem(textClip('plain'))
    const files = { fileInfos: [{ name: 'a.pdf' }, {}, { name: 'b' }] }
    expect(clipTextForEnrich({ ...clip, type: 'file', title: 'T', preview: '', metadata: files })).toBe('T\na.pdf, b')
    expect(clipTextForEnrich({ ...clip, type: 'html', metadata: { plainText: 'p' } })).toBe('p')
    expect(clipTextForEnrich({ ...clip, content: '' })).toBe('plain')
  })
})

describe('captions', () => {
  let captioner: ImageCaptioner
  const fetchImage = vi.fn(async () => PIXEL as string | null)
  const image = (key: string, metadata = {}) =>
    library.upsertItem({ type: 'image', content: PIXEL, title: key, hash: key, metadata }).id
  beforeEach(() => {
    captioner = new ImageCaptioner()
    captioner.init({ ...common, fetchImage, resolveImage: async ({ content }) => content })
  })
  /** Pictures are made small outside of the fake time. */
  const pass = async (ms: number) => {
    for (let left = ms; left > 0; left -= 100) {
      await vi.advanceTimersByTimeAsync(100)
      await new Promise((resolve) => realTimeout(resolve, 5))
    }
  }
  /** However long the machine takes for the pictures. */
  const passUntil = (check: () => void) =>
    until(async () => {
      await pass(100)
      check()
    })
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }))

  it.each([
    ['A tabby cat | cat, sofa, pet |', { caption: 'A tabby cat', tags: ['cat', 'sofa', 'pet'], ocrText: '' }],
    ['Receipt | store | TOTAL 12.50 | x', { caption: 'Receipt', tags: ['store'], ocrText: 'TOTAL 12.50' }],
    [` | ${'x'.repeat(40)}, ${'y'.repeat(39)}`, { caption: '', tags: ['y'.repeat(39)], ocrText: '' }],
    ['  ', { caption: '', tags: [], ocrText: '' }],
  ])('reads %j', (reply, parsed) => {
    expect(parseCaptionResponse(reply)).toEqual(parsed)
  })

  it('are kept so that words find the picture', async () => {
    ask.mockResolvedValue('A tabby cat | pet | STOP')
    const id = image('one', { captionAttempts: 2 })
    const link = library.upsertItem(
      textClip('https://example.com', { type: 'url', metadata: { thumbnail: 'https://example.com/p' } }),
    )
    const binned = image('binned')
    library.softDeleteItem(binned)
    const secretLink = textClip(`https://example.com/?key=AKIA${'7'.repeat(16)}`, {
      type: 'url',
      metadata: { thumbnail: PIXEL },
    })
    const secrets = [image('secret', { sensitive: true }), library.upsertItem(secretLink).id]
    const others = [binned, ...secrets, library.upsertItem(textClip('no picture')).id]
    for (const clip of [id, id, link.id, ...others]) captioner.enqueue(clip)
    const progress = vi.fn<(progress: CaptionProgress) => void>()
    captioner.onProgress(progress)
    await passUntil(() => expect(progress.mock.lastCall![0]).toMatchObject({ state: 'idle', remaining: 0 }))
    expect(library.search({ query: 'tabby stop' })).toHaveLength(2)
    expect(ask).toHaveBeenCalledTimes(2)
    expect(ask.mock.calls[0]![0].image).toMatch(/^data:image\/jpeg/)
    expect(metadataOf(id)).toMatchObject({ ...captionMetadata(parseCaptionResponse('A tabby cat|pet|STOP')) })
    expect(fetchImage).toHaveBeenCalledWith('https://example.com/p')
    captioner.enqueue(id)
    await pass(500)
    expect(ask).toHaveBeenCalledTimes(2)
  })

  it('fail for one clip and go on with the next', async () => {
    ask.mockResolvedValueOnce(' | ').mockRejectedValueOnce(new Error('x'.repeat(300)))
    const [empty, failing] = [image('one'), image('two', { captionAttempts: 1 })]
    const gone = library.upsertItem({ type: 'image', content: '', title: 'gone', hash: 'gone' }).id
    for (const id of [empty, failing, gone]) captioner.enqueue(id)
    await passUntil(() => expect(metadataOf(gone)).toMatchObject({ captionError: 'no-image' }))
    expect(metadataOf(empty)).toMatchObject({ captionError: 'empty', captionAttempts: 1 })
    expect(metadataOf(failing)).toMatchObject({ captionError: 'x'.repeat(200), captionAttempts: 2 })
  })

  it('pause after the second refusal for too much; a pass over all ends the pause', async () => {
    ask.mockRejectedValue(QUOTA)
    const [id, waiting] = [image('one'), image('two')]
    for (const clip of [id, waiting]) captioner.enqueue(clip)
    const seen: CaptionProgress[] = []
    const stop = captioner.onProgress((progress) => seen.push(progress))
    await passUntil(() => expect(ask).toHaveBeenCalledTimes(2))
    await pass(1000)
    expect(ask).toHaveBeenCalledTimes(2)
    expect(seen.at(-1)).toMatchObject({ state: 'idle', remaining: 1, lastError: QUOTA.message })
    expect(seen.at(-1)!.pausedUntil).toBeGreaterThan(Date.now())
    expect(metadataOf(id)).toMatchObject({ captionError: QUOTA.message })
    expect(metadataOf(id).captionAttempts).toBeUndefined()

    ask.mockResolvedValue('A cat | pet')
    allowed = false
    expect(await captioner.captionAll()).toBe(2)
    await pass(500)
    expect(ask).toHaveBeenCalledTimes(2)
    allowed = true
    captioner.nudge()
    await passUntil(() => expect(seen.at(-1)).toMatchObject({ state: 'idle', done: 2 }))
    expect(seen).toContainEqual(expect.objectContaining({ state: 'running', total: 2, done: 1, remaining: 1 }))
    expect(seen.at(-1)).toMatchObject({ state: 'idle', total: 2, done: 2, remaining: 0, lastError: null })
    stop()
    captioner.onProgress((progress) => expect(progress).toMatchObject({ total: 0, done: 0 }))()
  })

  it('are asked for with what cannot be made smaller as it is', async () => {
    expect(await safeDownscale('data:image/png;base64,AAAA')).toBe('data:image/png;base64,AAAA')
  })
})
