import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startAccount, type AccountDevice } from '../../test/account-devices.ts'
import { currentHome } from '../../test/device-folder.ts'
import { until } from '../../test/until.ts'
import { getSettings } from '../core/settings-store.ts'

let account: Awaited<ReturnType<typeof startAccount>>

async function start(count: number, options = {}) {
  account = await startAccount(options)
  const devices: AccountDevice[] = []
  for (let at = 0; at < count; at++) devices.push(await account.device())
  return devices
}

beforeEach(() => {
  for (const method of ['log', 'warn', 'info'] as const) vi.spyOn(console, method).mockReturnValue()
})
afterEach(async () => {
  await account.close()
  vi.restoreAllMocks()
})

it('brings a copy onto the other device within moments, and deletes, restores and erases it on both', async () => {
  const [a, b] = await start(2)
  await a!.copy('hello')
  await until(() => expect(b!.clipboard()).toBe('hello'))
  expect(b!.texts()).toEqual(['hello'])
  const [clip] = b!.library.getAllItems()
  const isPinned = () => [a!, b!].map(({ library }) => library.getAllItems()[0]?.isPinned)
  await b!.ask('clipboard:togglePin', clip!.id)
  await until(() => expect(isPinned()).toEqual([true, true]))
  await b!.ask('clipboard:delete', clip!.id)
  await until(() => expect(a!.texts()).toEqual([]))
  await a!.ask('trash:restore', clip!.id)
  await until(() => expect(isPinned()).toEqual([true, true]))

  await a!.ask('clipboard:delete', clip!.id)
  await until(() => expect(b!.texts()).toEqual([]))
  await b!.ask('trash:purgeAll')
  await until(async () => expect(await a!.ask('trash:list')).toMatchObject({ ok: true, items: [] }))
})

it('tells the account nothing of a copy from a password manager', async () => {
  const [a] = await start(1)
  await until(() => expect(a!.state().status).toBe('synced'))
  const raw = { 'x-kde-passwordManagerHint': Buffer.from('secret') }
  a!.desktop.clipboard.copy({ text: 'correct horse', raw })
  await a!.on(() => a!.monitor.captureNow())
  await until(() => expect(a!.library.listRecentlyDeletedLocal(1)).toHaveLength(1))
  const { hash } = a!.library.listRecentlyDeletedLocal(1)[0]!
  await a!.copy('for all')
  await until(async () => expect(await account.clips()).toMatchObject([{ fields: { content: 'for all' } }]))
  expect(JSON.stringify(account.cloud.documents.all())).not.toContain(hash)
})

it('hides a clip on the other devices too once it is marked as sensitive, and shows it again', async () => {
  const [a, b] = await start(2)
  await a!.copy('the name of my cat')
  await until(() => expect(b!.texts()).toHaveLength(1))
  const isHidden = () => b!.library.getAllItems()[0]!.metadata.sensitive === true
  for (const expected of [true, false]) {
    await a!.ask('clipboard:toggleSensitive', a!.library.getAllItems()[0]!.id)
    await until(() => expect(isHidden()).toBe(expected))
  }
})

it('keeps the newest of both sides when a device was cut off, and says so meanwhile', async () => {
  const [a, b] = await start(2)
  await a!.copy('before')
  await until(() => expect(b!.texts()).toEqual(['before']))
  a!.wire.refuse()
  await until(() => expect(a!.state().status).toBe('offline'))
  await a!.copy('on the train')
  await b!.copy('at the desk')
  a!.wire.restore()
  await until(() => expect(b!.texts()).toContain('on the train'))
  await until(() => expect(a!.texts()).toContain('at the desk'))
  await until(() => expect(a!.state().status).toBe('synced'))
})

it('takes a deletion back that was made offline, also offline', async () => {
  const [a, b] = await start(2)
  await a!.copy('deleted by mistake')
  await until(() => expect(b!.texts()).toHaveLength(1))
  a!.wire.refuse()
  await until(() => expect(a!.state().status).toBe('offline'))
  const { id } = a!.library.getAllItems()[0]!
  await a!.ask('clipboard:delete', id)
  expect(await a!.ask('trash:restore', id)).toEqual({ ok: true })
  expect(a!.texts()).toEqual(['deleted by mistake'])
  a!.wire.restore()
  await a!.copy('afterwards')
  await until(() => expect(b!.texts()).toEqual(['afterwards', 'deleted by mistake']))
  expect(a!.texts()).toEqual(['afterwards', 'deleted by mistake'])
})

it('lives again at once after sleep, when its connection is dead without anyone noticing', async () => {
  const [a, b] = await start(2)
  await until(() => expect(a!.state().status).toBe('synced'))
  a!.wire.silence()
  await b!.copy('while asleep')
  a!.on(() => a!.syncEngine.connectivityRestored())
  await until(() => expect(a!.texts()).toEqual(['while asleep']))
  await a!.copy('awake')
  await until(() => expect(b!.texts()).toContain('awake'))
})

it('sends at the next start what a killed program had not sent', async () => {
  const [a, b] = await start(2)
  await until(() => expect(a!.state().status).toBe('synced'))
  await a!.copy('just before the power cut')
  await a!.kill()
  await until(() => expect(b!.texts()).toEqual(['just before the power cut']))
})

it('clears the history of the other devices later when sync has not started yet', async () => {
  const [a, b] = await start(2)
  await a!.copy('private')
  await until(() => expect(b!.texts()).toEqual(['private']))
  // As after a start without a network.
  a!.on(() => a!.syncEngine.disable())
  const { token, localOnly } = await a!.ask('clipboard:clearHistoryPreview')
  expect(localOnly).toBe(false)
  expect(await a!.ask('clipboard:clear', token)).toEqual({ ok: true, moved: 1, scope: 'pending' })
  await b!.copy('since then')
  await a!.on(() => a!.syncEngine.enable())
  await until(() => expect([a!.texts(), b!.texts()]).toEqual([['since then'], ['since then']]))
})

it('clears also what another device has sent while the user was asked', async () => {
  const [a, b] = await start(2)
  a!.library.upsertItem({ type: 'text', content: 'private' })
  const { token } = await a!.ask('clipboard:clearHistoryPreview')
  await b!.copy('private')
  await until(async () => expect(await account.clips()).toHaveLength(1))
  await until(() => expect(a!.library.getAllItems()[0]!.metadata.syncedFrom).toBeTruthy())
  await a!.ask('clipboard:clear', token)
  await until(() => expect([a!.texts(), b!.texts()]).toEqual([[], []]))
})

it('clears also a copy of just now that is still on its way to the account', async () => {
  const [a, b] = await start(2)
  await b!.copy('stays away')
  for (let round = 0; round < 3; round++) {
    const text = `copied by mistake ${round}`
    await a!.copy(text)
    const { hash } = a!.library.getAllItems()[0]!
    await until(() => expect(account.cloud.fields(`users/${account.uid}/clip_hashes/${hash}`)).toBeTruthy())
    const { token } = await a!.ask('clipboard:clearHistoryPreview')
    await a!.ask('clipboard:clear', token)
    await until(async () =>
      expect((await account.clips()).find(({ fields }) => fields.hash === hash)?.fields.deletedAt).toBeTruthy(),
    )
  }
  await until(() => expect([a!.texts(), b!.texts()]).toEqual([[], []]))
})

it('shares an encrypted account, of which the cloud can read nothing', async () => {
  const [a, b] = await start(2, { isEncrypted: true })
  expect([a!.state().e2ee, b!.state().e2ee]).toEqual(['unlocked', 'unlocked'])
  await a!.copy('a secret plan')
  await until(() => expect(b!.clipboard()).toBe('a secret plan'))
  expect(JSON.stringify(account.cloud.documents.all())).not.toMatch(/secret plan|Editor/)
})

it('brings copies onto the clipboard of a device whose clock is wrong, and no old one that is told again', async () => {
  const [a, b] = await start(2, { isEncrypted: true })
  const { now } = Date
  let passed = 0
  let wrongBy = 0
  vi.spyOn(Date, 'now').mockImplementation(() => now() + passed + (currentHome() === b!.home ? wrongBy : 0))
  const newestCopy = `users/${account.uid}/handoff/active`
  let first: Record<string, unknown> | undefined
  const { rule } = account.cloud
  for (wrongBy of [0, 90_000, -90_000, 3_600_000, -31_536_000_000]) {
    // Then the server tells its time no more.
    if (wrongBy !== 0)
      account.cloud.rule = (operation, path, userId) =>
        operation === 'write' && path.includes('/devices/') ? 'PERMISSION_DENIED' : rule(operation, path, userId)
    for (const [from, to] of [
      [a, b],
      [b, a],
    ]) {
      // Somebody who has just copied something wants that.
      passed += 3000
      const text = `${wrongBy} ${from === a}`
      await from!.copy(text)
      await until(() => expect(to!.clipboard()).toBe(text))
      first ??= account.cloud.fields(newestCopy)
    }
  }
  passed += 100_000
  const seq = Number(account.cloud.fields(newestCopy)!.seq) + 1
  const writtenAt = new Date(Date.now())
  account.cloud.put(newestCopy, { ...first, seq, publishedAt: first!.capturedAt, writtenAt })
  await until(() => expect(vi.mocked(console.log).mock.calls.join()).toContain(`"received","seq":${seq}`))
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(b!.clipboard()).not.toBe('0 true')
})

it('keeps the newer name and text where a device was cut off, also by a clock that is wrong', async () => {
  const [a, b] = await start(2)
  const { id } = await a!.ask('collections:create', 'first')
  const snippet = await a!.ask('snippets:create', ';w', 'first')
  const has = async (name: string) => {
    for (const { library } of [a!, b!]) {
      await until(() => expect(library.getManualCollections()).toMatchObject([{ name }]))
      await until(() => expect(library.listSnippets()).toMatchObject([{ body: name }]))
    }
  }
  const change = async ({ ask }: AccountDevice, text: string) => {
    await ask('collections:rename', id, text)
    await ask('snippets:update', snippet.id, { body: text })
  }
  await has('first')
  b!.wire.refuse()
  await until(() => expect(b!.state().status).toBe('offline'))
  await change(b!, 'older')
  // Devices know the server's time to within the time of a request.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  await change(a!, 'newer')
  b!.wire.restore()
  await has('newer')

  const now = Date.now
  vi.spyOn(Date, 'now').mockImplementation(() => now() - (currentHome() === b!.home ? 86_400_000 : 0))
  await change(b!, 'newest')
  await has('newest')

  b!.wire.refuse()
  await until(() => expect(b!.state().status).toBe('offline'))
  await change(a!, 'older once more')
  await new Promise((resolve) => setTimeout(resolve, 1000))
  await change(b!, 'newest of all')
  b!.wire.restore()
  await has('newest of all')
})

it.each(['on', 'off'])('sends what was made offline after another device has turned encryption %s', async (state) => {
  const [a, b] = await start(2, { isEncrypted: state === 'off' })
  await until(() => expect(b!.state().status).toBe('synced'))
  b!.wire.refuse()
  await until(() => expect(b!.state().status).toBe('offline'))
  await b!.ask('snippets:create', ';w', 'wonderful body')
  await b!.ask('collections:create', 'wonderful things')
  await b!.copy('wonderful words')
  expect(await a!.ask(state === 'on' ? 'e2ee:setup' : 'e2ee:disable')).toMatchObject({ ok: true })
  b!.wire.restore()
  await until(() => expect(b!.state().e2ee).toBe('locked'))
  expect(JSON.stringify(account.cloud.documents.all())).not.toMatch(/wonderful/)
  expect(
    state === 'on'
      ? await b!.ask('e2ee:unlock', a!.state().e2eeRecoveryCode!)
      : await b!.ask('e2ee:continueWithoutEncryption'),
  ).toEqual({ ok: true })
  await until(() => expect(a!.library.listSnippets()).toMatchObject([{ body: 'wonderful body' }]))
  await until(() => expect(a!.library.getManualCollections()).toMatchObject([{ name: 'wonderful things' }]))
  await until(() => expect(a!.texts()).toContain('wonderful words'))
  if (state === 'on') expect(JSON.stringify(account.cloud.documents.all())).not.toMatch(/wonderful/)
})

/** How much an account has in the cloud. */
function heldBy(email: string) {
  const own = `/users/${account.cloud.accounts.find(email)!.uid}/`
  const documents = account.cloud.documents.all().filter(({ name }) => name.includes(own))
  const count = (kind: string) => documents.filter(({ name }) => name.includes(`/${kind}/`)).length
  const choices = documents.filter(({ name }) => /\/config\/(captureRules|retention)$/.test(name)).length
  return { clips: count('clipboard'), snippets: count('snippets'), collections: count('collections'), choices }
}

it('gives an account nothing of what another one has left on the computer', async () => {
  const [a] = await start(1)
  const { ask, copy, texts } = a!
  await copy("Ann's")
  await copy('of both')
  await ask('snippets:create', ';ann', 'Ann')
  await ask('collections:create', 'Of Ann')
  await ask('settings:update', { blockedWebsites: ['ann.example'], historyRetentionDays: 7 })
  await until(() => expect(heldBy('ann@example.com')).toEqual({ clips: 2, snippets: 1, collections: 1, choices: 2 }))
  await ask('sync:signOut')
  await copy('by whom?')

  await ask('sync:signUp', 'bob@example.com', 'correct horse')
  await copy("Bob's")
  await copy('of both')
  const ofBob = { clips: 3, snippets: 0, collections: 0, choices: 0 }
  await until(() => expect(heldBy('bob@example.com')).toEqual(ofBob))
  await ask('clipboard:delete', a!.library.getAllItems().find(({ content }) => content === "Ann's")!.id)
  // What protected this computer still does.
  expect(a!.on(getSettings)).toMatchObject({ blockedWebsites: ['ann.example'], historyRetentionDays: 7 })
  await ask('settings:update', { blockedWebsites: ['bob.example'] })
  ofBob.choices = 1
  await until(() => expect(heldBy('bob@example.com')).toEqual(ofBob))
  await ask('sync:signOut')

  await a!.signIn()
  await copy("Ann's second")
  await until(async () => expect(await account.clips()).toHaveLength(3))
  expect(heldBy('ann@example.com')).toEqual({ clips: 3, snippets: 1, collections: 1, choices: 2 })
  await until(() => expect(a!.on(getSettings).blockedWebsites).toEqual(['ann.example']))
  expect(heldBy('bob@example.com')).toEqual(ofBob)
  expect(texts()).toEqual(expect.arrayContaining(['of both', 'by whom?', "Bob's", "Ann's second"]))
})

it('gives the whole library to the new account of someone who has deleted the old one', async () => {
  const [a] = await start(1)
  const { ask, copy } = a!
  await copy('from before')
  await ask('snippets:create', ';w', 'words')
  await ask('collections:create', 'things')
  await until(() => expect(heldBy('ann@example.com')).toMatchObject({ clips: 1, snippets: 1, collections: 1 }))
  await ask('sync:signOut')
  account.cloud.accounts.remove('ann@example.com')
  await ask('sync:signUp', 'bob@example.com', 'correct horse')
  await ask('sync:signOut')

  await ask('sync:signUp', 'Ann@example.com', 'correct horse')
  await until(() => expect(heldBy('ann@example.com')).toMatchObject({ clips: 1, snippets: 1, collections: 1 }))
  expect(heldBy('bob@example.com')).toMatchObject({ clips: 0, snippets: 0, collections: 0 })
})
