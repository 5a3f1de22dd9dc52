import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { E2EE_RECOVERY_CLIP } from '../../packages/shared/recovery-clip.ts'
import { updateSettings } from '../core/settings-store.ts'
import { aiComplete } from '../library/ai/ai-complete.ts'
import { PIXEL, textClip } from '../../test/library-fixture.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'

vi.mock('../library/ai/ai-complete.ts', async (original) => ({ ...(await original<object>()), aiComplete: vi.fn() }))

let core: TestCore
const cloud = vi.mocked(aiComplete)
beforeEach(() => {
  core = startCore()
  cloud.mockReset()
  updateSettings({ aiEnabled: true })
})
afterEach(() => core.stop())

const toldErrors = () => core.told.filter(([, channel]) => channel === 'ai:lastError').map(([, , error]) => error)
const addPicture = () =>
  core.library.upsertItem({ type: 'image', content: PIXEL, title: 'Image', preview: '[Image]' }).id

it('asks the cloud nothing that the settings or the clip do not allow', async () => {
  const [text, picture] = [core.library.upsertItem(textClip('hello')).id, addPicture()]
  const code = core.library.upsertItem({ ...E2EE_RECOVERY_CLIP, content: 'ABCD-EFGH-JKMN-PQRS-TVWX' }).id
  const refusals = [
    await core.ask('ai:action', 'ocr', text),
    await core.ask('ai:action', 'translate', picture),
    await core.ask('ai:action', 'fix', 'gone'),
    await core.ask('ai:action', 'summarize', code),
    await core.ask('ai:ask', ' '),
    await core.ask('ai:captionAll'),
  ]
  updateSettings({ aiEnabled: false })
  refusals.push(await core.ask('ai:action', 'fix', text), await core.ask('ai:ask', 'Why?'))
  expect(refusals.map((answer) => !answer.ok && answer.error)).toEqual([
    'OCR only works on image clips.',
    'That action only works on text. Use Summarize or OCR for images.',
    'Item not found',
    'Your recovery code never leaves this device.',
    'Empty prompt',
    'Enable AI image captions in Settings first.',
    'AI is disabled in Settings',
    'AI is disabled in Settings',
  ])
  expect(await core.ask('ai:test')).toMatchObject({ ok: false })
  expect(cloud).not.toHaveBeenCalled()
  expect(toldErrors()).toEqual([])
})

it('turns on what sends new clips only when the user agrees', async () => {
  updateSettings({ aiEnabled: false })
  const questions: string[] = []
  const answer = (button: number) =>
    (core.desktop.dialogs.messageBox = async ({ detail = '' }) => (questions.push(detail), button))
  answer(0)
  expect(await core.ask('ai:turnOn', 'aiEnabled')).toMatchObject({ aiEnabled: false })
  answer(1)
  expect(await core.ask('ai:turnOn', 'aiImageCaptions')).toMatchObject({ aiEnabled: true, aiImageCaptions: true })
  expect(questions).toEqual([expect.stringContaining('each new text'), expect.stringContaining('each new text')])
})

it('keeps the text that it reads in a picture', async () => {
  const id = addPicture()
  cloud.mockResolvedValueOnce(`  ${'x'.repeat(5000)}`).mockResolvedValueOnce('  ')
  expect(await core.ask('ai:action', 'ocr', id)).toMatchObject({ ok: true })
  expect(cloud).toHaveBeenCalledWith({ action: 'ocr', image: PIXEL, instruction: '' })
  expect(core.library.getItem(id)?.metadata.ocrText).toBe('x'.repeat(4000))
  expect(core.embeddingService.scheduleIndex).toHaveBeenCalledWith(undefined, id)
  expect(await core.ask('ai:action', 'ocr', id)).toEqual({ ok: true, text: '  ' })
  expect(core.library.getItem(id)?.metadata.ocrText).toHaveLength(4000)
})

it('reads what others shared as well', async () => {
  const shared = textClip('the plan')
  Object.assign(core.services.sharing, { getItem: () => ({ ...shared, metadata: { shared: true } }) })
  cloud.mockResolvedValue('a plan')
  expect(await core.ask('ai:action', 'summarize', 'from-bob')).toEqual({ ok: true, text: 'a plan' })
  expect(cloud).toHaveBeenCalledExactlyOnceWith({ action: 'summarize', text: 'the plan' })
})

it('shows the last failure until a call succeeds', async () => {
  cloud.mockRejectedValueOnce(new Error('e'.repeat(300))).mockResolvedValueOnce('Because.')
  const { id } = core.library.upsertItem(textClip('hello'))
  const answer = await core.ask('ai:action', 'a'.repeat(60), id, 'kindly')
  expect(answer).toEqual({ ok: false, error: 'e'.repeat(300) })
  const failure = { action: 'a'.repeat(48), message: 'e'.repeat(200), at: expect.any(Number) }
  expect(await core.ask('ai:lastError')).toEqual(failure)
  expect(await core.ask('ai:ask', 'Why?')).toEqual({ ok: true, text: 'Because.' })
  expect(toldErrors()).toEqual([failure, null])
})
