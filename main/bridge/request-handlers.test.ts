import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { sharedClipToClipboardItem } from '../../packages/shared/cloud-clips.ts'
import { BRIDGE_MEMBERS } from '../../packages/shared/bridge-members.ts'
import { addCrashBreadcrumb, recordError } from '../core/crash-reporting.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import { PIXEL, textClip } from '../../test/library-fixture.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'

vi.mock('../core/crash-reporting.ts', async (original) => ({
  ...(await original<object>()),
  recordError: vi.fn(),
  addCrashBreadcrumb: vi.fn(),
}))

let core: TestCore
beforeEach(() => void (core = startCore()))
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  core.stop()
})
const add = (content: string) => core.library.upsertItem(textClip(content)).id

it('answers every member of the bridge object', () => {
  const asked = Object.values(BRIDGE_MEMBERS).flatMap((members) =>
    Object.values(members).flatMap(({ kind, channel }) => (kind === 'hear' ? [] : channel)),
  )
  expect(asked.filter((channel) => !core.handlers.has(channel))).toEqual([])
  expect(core.handlers.size).toBe(asked.length)
})

it.each([
  ['clipboard:get', [{ $ne: null }], 'a text'],
  ['clipboard:deleteMany', ['all'], 'a list of texts'],
  ['clipboard:format', ['x', 'shout'], 'one of match, clean, plain'],
  ['startup:set', ['no'], 'true or false'],
] as const)('refuses %s with %j', async (channel, args, wanted) => {
  await expect(core.ask(channel, ...args)).rejects.toThrow(`This request needs ${wanted}`)
})

it('flips marks, copies and formats clips, and does nothing for one that is gone', async () => {
  const id = add('one')
  expect(await core.ask('clipboard:togglePin', id)).toMatchObject({ id, isPinned: true })
  const pushed = vi.spyOn(core.syncEngine, 'pushItem')
  expect(await core.ask('clipboard:duplicate', id)).toMatchObject({ title: 'one (copy)', isPinned: false })
  expect(pushed).toHaveBeenCalledWith(expect.objectContaining({ title: 'one (copy)' }))
  expect(await core.ask('clipboard:duplicate', 'gone')).toBeNull()
  const { id: html } = core.library.upsertItem({ ...textClip('<p>Hi <b>you</b></p>'), type: 'html' })
  expect(await core.ask('clipboard:format', html, 'plain')).toEqual({ ok: true, text: 'Hi you' })
  expect(await core.ask('clipboard:getCurrent')).toBe(html)

  const { id: picture } = core.library.upsertItem({ type: 'image', content: PIXEL, title: 'Image', preview: '[Image]' })
  expect(await core.ask('clipboard:format', picture, 'plain')).toMatchObject({ ok: false })
  expect(core.desktop.clipboard.now.text).toBe('Hi you')
  expect(await core.ask('clipboard:resolveImage', picture)).toBe(PIXEL)
})

it('keeps the order of collections, the system’s own, and what other people share', async () => {
  const [a, b] = [await core.ask('collections:create', 'A'), await core.ask('collections:create', 'B')]
  const forgotten = vi.spyOn(core.syncEngine, 'deleteCollectionConfig')
  await core.ask('collections:reorder', [b.id, 'sc-x', a.id])
  const orders = Object.fromEntries(core.library.getCollections().map(({ id, sortOrder }) => [id, sortOrder]))
  expect([orders[b.id], orders[a.id]]).toEqual([0, 1])
  await core.ask('collections:setEnabled', 'shared-with-me', false)
  await core.ask('collections:delete', 'pinned')
  expect(core.library.getCollections().find(({ id }) => id === 'shared-with-me')?.enabled).toBe(true)
  expect(forgotten).not.toHaveBeenCalled()
  const listed = await core.ask('collections:list')
  expect(listed.map(({ id }) => id)).toContain('pinned')
  expect(listed.map(({ id }) => id)).not.toContain('shared-with-me')

  const id = add('in it')
  expect(await core.ask('collections:addItem', a.id, id)).toBe(true)
  expect(await core.ask('collections:addItem', a.id, 'gone')).toBe(false)
  await core.ask('collections:removeItem', a.id, id)
  expect(core.library.getCollectionIds(id)).toEqual([])
})

it('leaves a deleted collection as it is, here and in the account, while that can be undone', async () => {
  vi.useFakeTimers()
  const [a, b] = [await core.ask('collections:create', 'A'), await core.ask('collections:create', 'B')]
  await core.ask('collections:addItem', a.id, add('in it'))
  const before = await core.ask('collections:list')
  const forgotten = vi.spyOn(core.syncEngine, 'deleteCollectionConfig')
  const listed = async () => (await core.ask('collections:list')).map(({ id }) => id)

  await core.ask('collections:deleteWithUndo', a.id)
  expect(await listed()).not.toContain(a.id)
  await core.ask('collections:undoDelete')
  vi.advanceTimersByTime(60_000)
  expect(await core.ask('collections:list')).toEqual(before)
  expect(forgotten).not.toHaveBeenCalled()

  // A second deletion carries out the first one.
  await core.ask('collections:deleteWithUndo', a.id)
  await core.ask('collections:deleteWithUndo', b.id)
  expect(forgotten.mock.calls).toEqual([[a.id]])
  vi.advanceTimersByTime(60_000)
  expect(forgotten.mock.calls).toEqual([[a.id], [b.id]])
  await core.ask('collections:undoDelete')
  expect(await listed()).toEqual(before.map(({ id }) => id).filter((id) => id !== a.id && id !== b.id))
})

it('tells the shelf of collections that the settings window changes', async () => {
  const askFromSettings = async (channel: string, ...args: unknown[]) => {
    core.told.length = 0
    const answer = await core.handlers.get(channel)!({}, ...args)
    expect(core.told, channel).toEqual([['overlay', 'collections:updated']])
    return answer
  }
  const { id } = (await askFromSettings('collections:createSmart', 'Mine', { types: ['code'] })) as { id: string }
  await askFromSettings('collections:updateSmart', id, 'My code', {})
  await askFromSettings('collections:setEnabled', id, false)
  await askFromSettings('collections:delete', id)
  core.told.length = 0
  await core.ask('collections:createSmart', 'Made on the shelf', {})
  expect(core.told).toEqual([])
})

it('shares no secret, and nothing while nobody shares', async () => {
  const [id, secret] = [add('hello'), add('hunter2')]
  await core.ask('clipboard:toggleSensitive', secret)
  await expect(core.ask('collections:addItem', 'sc-1', id)).rejects.toThrow('Sharing is not available yet.')
  Object.assign(core.services.sharing, { isEnabled: () => true })
  await expect(core.ask('collections:addItem', 'sc-1', secret)).rejects.toThrow("Sensitive clips can't be shared.")
  const shareToCollection = vi.fn(async () => {})
  Object.assign(core.services.sharing, { shareToCollection })
  expect(await core.ask('collections:addItem', 'sc-1', 'gone')).toBe(false)
  expect(await core.ask('collections:addItem', 'sc-1', id)).toBe(true)
  expect(shareToCollection).toHaveBeenCalledOnce()
})

it('keeps what others shared when it is put into an own collection', async () => {
  const clip = { type: 'text', content: 'the plan', preview: '', title: '', hash: 'h', sharedByUid: 'bob' } as const
  const shared = { ...clip, id: 'from-bob', sharedByEmail: 'bob@example.com', sharedAt: 1, collectionId: null }
  const getItem = (id: string) => (id === shared.id ? sharedClipToClipboardItem(shared) : null)
  Object.assign(core.services.sharing, { isEnabled: () => true, getItem })
  const { id } = (await core.ask('collections:create', 'Mine')) as { id: string }
  expect(await core.ask('collections:addItem', id, shared.id)).toBe(true)
  const [kept, ...others] = core.library.search({ query: '', collectionId: id })
  expect(kept).toMatchObject({ content: 'the plan', sourceApp: 'bob@example.com' })
  expect(others).toEqual([])
})

it('writes a snippet in place of its trigger, whatever its case', async () => {
  const { id } = await core.ask('snippets:create', ' hi ', 'Dear {clipboard}, {you}{cursor}')
  await expect(core.ask('snippets:update', id, { trigger: '  ' })).rejects.toThrow('Trigger is required')
  expect(core.expansion.syncTextExpansion).toHaveBeenCalledOnce()
  await core.ask('clipboard:format', add('copied before'), 'plain')
  core.desktop.clipboard.copy({ text: 'Ann' })
  expect(await core.ask('snippets:expand', 'HI', false)).toEqual({ ok: true, body: 'Dear Ann, {you}', id })
  expect(await core.ask('clipboard:getCurrent')).toBeNull()
  expect(core.desktop.clipboard.now.text).toBe('Dear Ann, {you}')
  expect(core.overlay.hideOverlay).not.toHaveBeenCalled()
  await core.ask('snippets:expand', 'hi', true)
  expect(core.overlay.hideOverlay).toHaveBeenCalledOnce()
  await until(() => expect(core.pasteAutomation.simulatePaste).toHaveBeenCalledOnce())
  expect(await core.ask('snippets:expand', '', true)).toMatchObject({ ok: false })
})

it('changes the paste queue only for a list', async () => {
  const queue = await core.ask('queue:add', ['a', 5, 'b', 'a'])
  expect(queue).toMatchObject({ ids: ['a', 'b'], position: 1, total: 2 })
  const sent = core.told.length
  for (const channel of ['queue:add', 'queue:reorder'] as const) expect(await core.ask(channel, 'c')).toEqual(queue)
  expect(await core.ask('queue:remove', '')).toEqual(queue)
  expect(core.told).toHaveLength(sent)
  expect(await core.ask('queue:pasteNext')).toMatchObject({ ids: ['b'], canUndo: true })
  expect(core.told.at(-1)).toEqual(['overlay', 'queue:updated', expect.objectContaining({ ids: ['b'] })])
})

it('opens only safe links, and the settings in front of the shelf', async () => {
  for (const url of ['file:///etc/passwd', 7, 'https://a.example']) await core.ask('shell:openExternal', url)
  await core.ask('affiliates:share', 'Come & see')
  expect(core.desktop.calls.of('dialogs.openExternal')).toEqual([
    ['https://a.example'],
    ['mailto:?subject=Try%20Vellumate&body=Come%20%26%20see'],
  ])
  await core.ask('settings:openWindow', '/settings?setting=sync')
  expect(core.overlay.hideOverlay).toHaveBeenCalledOnce()
  expect(core.settingsWindow.openSettingsWindow).toHaveBeenCalledWith('/settings?setting=sync')
  expect(await core.ask('shortcuts:try', '')).toBe(false)
  expect(core.shortcuts.tryRegisterShortcut).not.toHaveBeenCalled()
})

it('shows previews of two kinds, with nothing else in them', async () => {
  const onboarding = { kind: 'onboarding', track: 'first', stepId: 's'.repeat(70), more: 1 }
  expect(await core.ask('overlay:runPreview', { kind: 'onboarding', track: 'other' })).toBe(false)
  expect(await core.ask('overlay:runPreview', onboarding)).toBe(true)
  expect(core.overlay.showOverlay).toHaveBeenCalledOnce()
  const kept = { kind: 'onboarding', track: 'first', stepId: 's'.repeat(64) }
  expect(core.told.at(-1)).toEqual(['overlay', 'app:runPreview', kept])
})

it('tells whether the system really starts the program at log-in', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  updateSettings({ runOnStartup: false })
  expect(await core.ask('startup:set', true)).toMatchObject({ runOnStartup: true })
  core.desktop.login.on = false
  core.desktop.calls.refuse('login.setLoginItem')
  expect(await core.ask('startup:set', true)).toMatchObject({ runOnStartup: false })
  core.desktop.calls.refuse('login.getLoginItem')
  expect(await core.ask('startup:set', true)).toMatchObject({ runOnStartup: false })
})

it('tells every window and the tray of an update', () => {
  const state = { updateAvailable: true, latestVersion: '9.0.0' }
  core.updates.onUpdateState.mock.lastCall![0](state)
  expect(core.told).toContainEqual(['all', 'update:state', state])
  expect(core.tray.refreshTrayMenu).toHaveBeenCalledOnce()
})

it('notes what goes wrong in a page', async () => {
  await core.ask('diagnostics:rendererError', { message: 'm'.repeat(5000), source: 'unhandledrejection', fatal: 'yes' })
  const [scope, error, options] = vi.mocked(recordError).mock.lastCall!
  expect([scope, (error as Error).message.length, options?.fatal]).toEqual([
    'renderer-unhandled-rejection',
    2000,
    false,
  ])
  vi.mocked(addCrashBreadcrumb).mockClear()
  await core.ask('diagnostics:breadcrumb', { category: 'debug', action: 'x' })
  await core.ask('diagnostics:breadcrumb', { category: 'search', action: 'opened' })
  expect(vi.mocked(addCrashBreadcrumb).mock.calls).toEqual([['search', 'opened', undefined]])
})

it('shows in every window that signing in and out switches sync', async () => {
  vi.spyOn(core.syncEngine, 'signIn').mockResolvedValue()
  await core.ask('sync:signOut')
  await core.ask('sync:signIn', 'a@b.example', 'secret')
  const shown = core.told.filter(([, channel]) => channel === 'settings:changed')
  expect(shown).toEqual(
    [false, true].map((on) => ['all', expect.anything(), expect.objectContaining({ cloudSyncEnabled: on })]),
  )
})

it('says to somebody without an account what an account is needed for', async () => {
  await expect(core.ask('sync:signIn', 'a@b.example', 'secret')).rejects.toThrow('Sync is not set up')
  expect(core.overlay.showOverlay).not.toHaveBeenCalled()
  expect(getSettings().cloudSyncEnabled).toBe(true)
  expect(await core.ask('sync:enable')).toMatchObject({ enabled: false, userId: null })
  expect(await core.ask('e2ee:qrLinkGetState')).toMatchObject({ phase: 'idle' })
  expect(await core.ask('shareLinks:list')).toMatchObject({ reason: 'signin' })
  expect(await core.ask('share:lookup', 'a@b.example')).toMatchObject({ ok: false, user: null })
  await expect(core.ask('team:list')).rejects.toThrow('Sign in to use shared boards.')
  const notSetUp = { ok: false, error: 'Vellumate’s cloud is not set up in this version.' }
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(await core.ask('feedback:create', { title: 't', body: 'b', tags: [] })).toEqual(notSetUp)
  expect(await core.ask('account:deletionStatus')).toEqual(notSetUp)
  expect(await core.ask('launch:getConfig')).toEqual({
    waitlistMode: false,
    mobileWaitlistMode: true,
    affiliatesEnabled: false,
  })
})

it('tells the account of every change that the user makes to clips, collections and snippets', async () => {
  const { ask, syncEngine } = core
  const told = async (operation: keyof typeof syncEngine, change: () => Promise<unknown>) => {
    const tell = vi.spyOn(syncEngine, operation as 'enable')
    await change()
    expect(tell, operation).toHaveBeenCalledOnce()
    tell.mockRestore()
  }
  const clip = add('a clip')
  await told('pushItem', () => ask('clipboard:togglePin', clip))
  await told('pushCollectionConfig', () => ask('collections:create', 'Work'))
  const work = core.library.getCollections().find(({ name }) => name === 'Work')!.id
  await told('pushCollectionConfig', () => ask('collections:rename', work, 'Office'))
  await told('pushMembership', () => ask('collections:addItem', work, clip))
  await told('deleteMembership', () => ask('collections:removeItem', work, clip))
  await told('pushCollectionConfig', () => ask('collections:reorder', [work]))
  await told('deleteCollectionConfig', () => ask('collections:delete', work))
  await told('pushSnippet', () => ask('snippets:create', ';hi', 'Hello', 'Greeting'))
  const snippet = core.library.listSnippets()[0]!.id
  await told('pushSnippet', () => ask('snippets:update', snippet, { body: 'Good morning' }))
  await told('deleteCloudSnippet', () => ask('snippets:delete', snippet))
  await told('deleteItems', () => ask('clipboard:deleteMany', [clip]))
  const shared = { ...core.library.getItem(add('from a friend'))!, id: 'theirs' }
  Object.assign(core.services.sharing, { isEnabled: () => true, getItem: () => shared })
  await told('pushItem', () => ask('share:keep', shared.id))

  const { getState } = syncEngine
  vi.spyOn(syncEngine, 'getState').mockImplementation(() => ({ ...getState(), userId: 'ann', enabled: true }))
  await told('listClearableClips', () => ask('clipboard:clearHistoryPreview'))
})
