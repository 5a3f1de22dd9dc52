import { beforeEach, expect, test, vi } from 'vitest'
import type { ClipMenuAction } from '../../../packages/shared/vellumate-api.ts'
import { installBridgeHere, PageCore, type Answers } from '../../../test/page-core.ts'
import { useAppStore } from '../../store/app-store.ts'
import { runClipMenuAction } from './clip-menu-actions.ts'

const panels = { setAiResult: vi.fn(), setSharing: vi.fn() }
const store = useAppStore
const toast = () => store.getState().toast?.message

let core: PageCore
let push: ReturnType<typeof installBridgeHere>
beforeEach(() => {
  vi.clearAllMocks()
  core = new PageCore()
  push = installBridgeHere(core)
  store.setState({
    ...store.getInitialState(),
    items: core.clips,
    collections: core.collections,
    settings: core.settings,
  })
})

/** Picks an entry in the menu of the second clip; returns what the core was asked to do. */
async function pick(action: Partial<ClipMenuAction>, answers: Partial<Answers> = {}) {
  core.answers = answers
  await runClipMenuAction({ action: 'copy', id: 'clip-1', ids: ['clip-1'], ...action }, panels)
  return core.calls.map(({ channel, args }) => [channel, ...args])
}

const SEVERAL = ['clip-1', 'clip-3', 'clip-2']

test('several clips are pasted as one and no longer selected, unless that failed', async () => {
  store.setState({ selectedIds: new Set(SEVERAL), settings: { ...core.settings, multiPasteSeparator: '\\n--\\n' } })
  await pick({ action: 'paste', ids: SEVERAL }, { 'clipboard:pasteMany': () => ({ ok: false, error: 'No files' }) })
  expect(store.getState().selectedIds.size).toBe(3)
  expect(toast()).toBe('No files')
  expect((await pick({ action: 'paste', ids: SEVERAL })).at(-1)).toEqual([
    'clipboard:pasteMany',
    SEVERAL,
    '\n--\n',
    true,
  ])
  expect(store.getState().selectedIds.size).toBe(0)
  await pick({ action: 'copy', ids: SEVERAL })
  expect(toast()).toBe('3 clips copied to clipboard')
})

test('only known formats are written, and a failure is no success', async () => {
  const format: Partial<Answers> = { 'clipboard:format': () => ({ ok: true, text: '' }) }
  expect(await pick({ action: 'format', arg: 'loud' }, format)).toEqual([])
  await pick({ action: 'copyPlain' }, format)
  expect(toast()).toBeUndefined()
  await pick({ action: 'format', arg: 'clean' }, format)
  expect(toast()).toBe('Formatted copy is on your clipboard')
  await pick({ action: 'format', arg: 'clean' }, { 'clipboard:format': () => ({ ok: false, error: 'Item not found' }) })
  expect(toast()).toBe('Item not found')
})

test('says why a file does not open', async () => {
  await pick(
    { action: 'open' },
    { 'clipboard:openItem': () => ({ ok: false, error: 'No application is set for this' }) },
  )
  expect(toast()).toBe('No application is set for this')
})

test('clips are added up to the first that fails, and only what was added is said to be', async () => {
  const addItem = vi.fn<Answers['collections:addItem']>()
  addItem.mockReturnValueOnce(true).mockImplementationOnce(() => Promise.reject(new Error('Too large to share')))
  const add = { action: 'addToCollection', ids: SEVERAL, arg: 'trip' } as const
  await pick(add, { 'collections:addItem': addItem })
  expect(addItem).toHaveBeenCalledTimes(2)
  expect(toast()).toBe('Too large to share')
  await pick(add, { 'collections:addItem': () => false })
  expect(toast()).toBe('Could not add to collection')
  await pick(add)
  expect(toast()).toBe('Added 3 clips to Galway trip')
})

test('a share link says how it went, and offers to sign in', async () => {
  const create = (answer: Awaited<ReturnType<Answers['shareLinks:create']>>) => ({
    'shareLinks:create': (id: string) => {
      push('shareLinks:progress', { id, phase: 'encrypting' })
      expect(toast()).toBe('Encrypting share link…')
      return answer
    },
  })
  const link = { action: 'shareLink', arg: '7' } as const
  const calls = await pick(link, create({ ok: true, expiresAt: 1, message: 'Link copied — expires in 7 days' }))
  expect(calls).toEqual([['shareLinks:create', 'clip-1', { expiryDays: 7 }]])
  expect(toast()).toBe('Link copied — expires in 7 days')
  await pick(link, create({ ok: false, reason: 'cancelled', error: 'Cancelled' }))
  expect(toast()).toBeUndefined()
  await pick(link, create({ ok: false, reason: 'signin', error: 'No account' }))
  store.getState().toast?.onAction?.()
  expect(core.callsOf('settings:openWindow')).toEqual([['/settings?setting=sign-in']])
  push('shareLinks:progress', { id: 'clip-1', phase: 'encrypting' })
  expect(toast()).toBe('Sign in to create share links')
})

test('the AI gets its instruction, and its answer or refusal is shown under the same title', async () => {
  const answer: Partial<Answers> = { 'ai:action': () => ({ ok: true, text: 'Hei' }) }
  store.setState({ settings: { ...core.settings, aiTranslateLanguage: '' } })
  expect(await pick({ action: 'ai', arg: 'translate' }, answer)).toEqual([
    ['ai:action', 'translate', 'clip-1', 'to English'],
  ])
  expect(panels.setAiResult.mock.calls).toEqual([
    [{ title: 'Translate', text: '', busy: true }],
    [{ title: 'Translate', text: 'Hei', busy: false }],
  ])
  await pick({ action: 'ai', arg: 'reply' }, { 'ai:action': () => ({ ok: true, text: '' }) })
  expect(panels.setAiResult).toHaveBeenLastCalledWith({
    title: 'Draft reply',
    text: 'AI action failed',
    busy: false,
    error: true,
  })
})

test('a cancelled download says nothing, another failure does', async () => {
  await pick({ action: 'downloadFile' }, { 'clipboard:downloadFile': () => ({ ok: false, error: 'cancelled' }) })
  expect(toast()).toBeUndefined()
  await pick({ action: 'downloadFile' }, { 'clipboard:downloadFile': () => Promise.reject(new Error('Disk full')) })
  expect(toast()).toBe('Disk full')
})

test('a new clip of the user’s own is not shown in a tab that it does not belong to', async () => {
  const copy = { ...core.clips[1]!, id: 'copy', isPinned: false }
  const answers = { 'clipboard:duplicate': () => copy, 'share:keep': () => copy }
  const shown = () => store.getState().items.some(({ id }) => id === 'copy')
  store.setState({ selectedCollectionId: 'shared-with-me' })
  await pick({ action: 'keep' }, answers)
  expect([toast(), shown()]).toEqual(['Kept in your history', false])
  store.setState({ selectedCollectionId: 'pinned' })
  await pick({ action: 'duplicate' }, answers)
  expect([toast(), shown()]).toEqual(['Duplicated', false])
  store.setState({ selectedCollectionId: 'links' })
  await pick({ action: 'duplicate' }, answers)
  expect(shown()).toBe(true)
})
