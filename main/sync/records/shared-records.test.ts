import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { textClip } from '../../../test/library-fixture.ts'
import { MemoryCloud, quiet } from '../../../test/memory-cloud.ts'
import { bareDevice } from '../../../test/bare-device.ts'
import { getSettings, updateSettings } from '../../core/settings-store.ts'
import { createCaptureRulesSync } from './capture-rules-sync.ts'
import { createCollectionSync } from './collection-sync.ts'
import { createMembershipSync } from './membership-sync.ts'
import { createRetentionSync } from './retention-sync.ts'
import { createSnippetSync } from './snippet-sync.ts'

let cloud: MemoryCloud
let devices: { remove(): void }[]

/** A device that takes part in all that is shared beside clips. */
function device() {
  const base = bareDevice(cloud)
  const { on, context, listening, library, connection } = base
  const make = () => ({
    snippets: createSnippetSync(context),
    collections: createCollectionSync(context),
    memberships: createMembershipSync(context),
    captureRules: createCaptureRulesSync(context),
    retention: createRetentionSync(context),
  })
  const made = {
    ...base,
    ...make(),
    start: () =>
      on(() => {
        for (const part of [made.snippets, made.collections, made.memberships, made.captureRules])
          part.startListening(listening)
      }),
    /** The program ends and begins again; what waited in the client is lost. */
    async restart() {
      await connection.close()
      connection.isOffline = false
      Object.assign(made, make())
      made.start()
    },
    triggers: () => library.listSnippets().map(({ trigger, body }) => `${trigger}=${body}`),
    snippet: (trigger: string, body = '') => {
      const snippet = library.createSnippet({ trigger, body })
      void on(() => made.snippets.pushSnippet(snippet))
      return snippet
    },
    edit: (id: string, body: string) => on(() => made.snippets.pushSnippet(library.updateSnippet(id, { body })!)),
    drop: (id: string) => {
      library.deleteSnippet(id)
      return on(() => made.snippets.deleteCloudSnippet(id))
    },
  }
  devices.push(made)
  return made
}
beforeEach(() => {
  cloud = new MemoryCloud()
  devices = []
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => devices.forEach((one) => one.remove()))

it('leaves a new snippet its trigger that a removed or changed one had', async () => {
  const [a, b] = [device(), device()]
  a.start()
  b.start()
  const old = a.snippet('sig', 'Ann')
  // They come in the order of their ids.
  const others = Array.from({ length: 6 }, (_, at) => a.snippet(`${at}`, 'old'))
  await quiet()
  b.connection.isOffline = true
  await a.drop(old.id)
  a.snippet('sig', 'Ann Smith')
  for (const { id, trigger } of others) {
    a.library.updateSnippet(id, { trigger: `old ${trigger}` })
    await a.edit(id, 'old')
    a.snippet(trigger, 'new')
  }
  await quiet()
  b.connection.goOnline()
  await quiet()
  const expected = [
    ...others.map(({ trigger }) => `${trigger}=new`),
    ...others.map(({ trigger }) => `old ${trigger}=old`),
  ]
  expect([a.triggers(), b.triggers()]).toEqual(Array(2).fill([...expected, 'sig=Ann Smith']))
})

it('brings snippets to every device: those from before, changed and removed ones', async () => {
  const [a, b] = [device(), device()]
  const old = a.library.createSnippet({ trigger: 'old', body: 'from before' })
  a.start()
  b.start()
  await quiet()
  expect(b.triggers()).toEqual(['old=from before'])
  await b.edit(old.id, 'changed')
  b.snippet('sig', 'Ann')
  await quiet()
  expect(a.triggers()).toEqual(['old=changed', 'sig=Ann'])
  await a.drop(old.id)
  await quiet()
  expect([a.triggers(), b.triggers()]).toEqual([['sig=Ann'], ['sig=Ann']])
  cloud.apply([{ kind: 'merge', path: 'users/ann/snippets/bad', fields: { trigger: 7, updatedAtTs: 1 } }])
  b.snippet('after', 'a bad one')
  await quiet()
  expect(a.triggers()).toEqual(['after=a bad one', 'sig=Ann'])
})

it('joins what devices did while they were away, and never brings back what was removed', async () => {
  const [a, b] = [device(), device()]
  a.start()
  b.start()
  const [one, two, three] = ['one', 'two', 'three'].map((trigger) => a.snippet(trigger, '0'))
  await quiet()
  b.connection.isOffline = true
  await b.edit(one!.id, 'older')
  await b.edit(two!.id, 'changed after it was removed')
  await b.drop(three!.id)
  b.snippet('new', 'made offline')
  await pause(2)
  await a.edit(one!.id, 'newer')
  await a.drop(two!.id)
  await a.edit(three!.id, 'removed all the same')
  await b.restart()
  await quiet()
  expect(b.triggers()).toEqual(['new=made offline', 'one=newer'])
  expect(a.triggers()).toEqual(b.triggers())
  expect(cloud.in('users/ann/snippets')).toHaveLength(2)
})

it('gives the younger of two snippets with one trigger another one, everywhere', async () => {
  const [a, b] = [device(), device()]
  a.library.createSnippet({ trigger: 'brb', body: 'first' }, 1000)
  b.library.createSnippet({ trigger: 'brb', body: 'second' }, 2000)
  a.start()
  b.start()
  await quiet()
  expect(a.triggers()).toEqual(['brb=first', 'brb2=second'])
  expect(b.triggers()).toEqual(a.triggers())
})

it('shares collections with their members, and says nothing of secret ones', async () => {
  const [a, b] = [device(), device()]
  const work = a.library.createCollection('Work')
  const links = a.library.createSmartCollection('Mine', { types: ['url'] })
  const shown = a.library.upsertItem(textClip('shown'))
  const secret = a.library.upsertItem(textClip('hunter2', { metadata: { sensitive: true } }))
  for (const { id } of [shown, secret]) a.library.addToCollection(work.id, id)
  a.start()
  b.start()
  await quiet()
  const own = () => b.library.getCollections().filter(({ isSystem }) => !isSystem)
  expect(own()).toMatchObject([
    { name: 'Work', kind: 'manual', itemCount: 2 },
    { name: 'Mine', rules: { types: ['url'] } },
  ])
  const members = cloud.in('users/ann/collection_memberships').map(({ fields }) => fields)
  expect(members.map(({ title }) => title).toSorted()).toEqual(['shown', undefined])
  expect(JSON.stringify(members)).not.toContain('hunter2')

  b.library.setCollectionEnabled('photos', false)
  await b.on(() => b.collections.pushCollectionConfig(b.library.getCollections().find(({ id }) => id === 'photos')!))
  b.library.deleteCollection(work.id)
  await b.on(() => b.collections.deleteCollectionConfig(work.id))
  await quiet()
  expect(a.library.getCollections().find(({ id }) => id === 'photos')?.enabled).toBe(false)
  expect(a.library.getCollections().some(({ id }) => id === work.id)).toBe(false)
  expect(cloud.in('users/ann/collection_memberships')).toEqual([])
  expect(a.library.getCollections().some(({ id }) => id === links.id)).toBe(true)
})

it('keeps a new collection and its clips when a change from just before it arrives late', async () => {
  const a = device()
  a.start()
  await quiet()
  const collection = a.library.createCollection('Travel')
  const { id, hash } = a.library.upsertItem(textClip('a ticket'))
  a.library.addToCollection(collection.id, id)
  void a.on(() => a.memberships.pushMembership(collection.id, hash, 0))
  await quiet()
  // Another device writes its own while this one is about to: the listener tells of that first.
  cloud.refuse = (_, path) => {
    if (path.endsWith('keywrap')) cloud.apply([{ kind: 'merge', path: 'users/ann/collections/other', fields: {} }])
    return null
  }
  await a.on(() => a.collections.pushCollectionConfig(collection))
  await quiet()
  expect(a.library.getManualMemberships()).toMatchObject([{ collectionId: collection.id, hash }])
})

it('seals names and texts in an encrypted account, and waits for the key', async () => {
  const [a, b] = [device(), device()]
  cloud.apply([{ kind: 'set', path: 'users/ann/e2e/keywrap', fields: { keyId: 'k1' } }])
  Object.assign(a.context.held, { key: Buffer.alloc(32, 7), keyId: 'k1' })
  b.context.encryption.accountRequiresEncryption = () => true
  a.library.createCollection('Secret plans')
  a.snippet('pin', '1234')
  b.snippet('mine', 'waits')
  a.start()
  b.start()
  await quiet()
  expect(JSON.stringify([...cloud.documents.values()])).not.toMatch(/Secret plans|1234|waits/)
  expect(b.triggers()).toEqual(['mine=waits'])
  Object.assign(b.context.held, { key: Buffer.alloc(32, 7), keyId: 'k1' })
  await b.restart()
  await quiet()
  expect(a.triggers()).toEqual(['mine=waits', 'pin=1234'])
  expect(b.library.getCollections().some(({ name }) => name === 'Secret plans')).toBe(true)
})

it('keeps snippets and collections here when the account itself is deleted, and sends them there no more', async () => {
  const a = device()
  a.start()
  await quiet()
  const { id } = a.snippet('mine')
  const collection = a.library.createCollection('Mine')
  await a.on(() => a.collections.pushCollectionConfig(collection))
  await quiet()
  const status = { state: 'pending', scheduledFor: Date.now(), requestedAt: 1 }
  vi.spyOn(a.connection, 'call').mockResolvedValue(status)
  const paths = [`users/ann/snippets/${id}`, `users/ann/collections/${collection.id}`, 'users/ann/config/captureRules']
  expect(cloud.fields(paths[2]!)).toBeDefined()
  cloud.apply(paths.map((path) => ({ kind: 'delete', path })))
  await quiet()
  expect([a.triggers(), a.library.getManualCollections()]).toMatchObject([['mine='], [{ name: 'Mine' }]])
  expect(paths.map((path) => cloud.fields(path))).toEqual([undefined, undefined, undefined])
})

it('keeps one set of website rules and the latest choice of how long to keep clips', async () => {
  const [a, b] = [device(), device()]
  const rules = (one: typeof a) => one.on(() => getSettings().blockedWebsites)
  const block = (one: typeof a, ...blockedWebsites: string[]) =>
    one.on(() => {
      updateSettings({ blockedWebsites })
      return one.captureRules.pushCaptureRulesConfig()
    })
  a.on(() => updateSettings({ blockedWebsites: ['bank.example'] }))
  a.start()
  await quiet()
  b.start()
  await quiet()
  expect(rules(b)).toEqual(['bank.example'])
  b.connection.isOffline = true
  await block(b, 'made.offline')
  await b.restart()
  await quiet()
  expect(rules(a)).toEqual(['made.offline'])

  const choose = (one: typeof a, maxDays: number, setAt: number) =>
    one.retention.pushRetentionConfig({ maxDays, maxCount: 100, setAt })
  await choose(a, 0, 2000)
  await choose(b, 7, 1000)
  expect(cloud.fields('users/ann/config/retention')).toMatchObject({ maxDays: 36500, maxCount: 100 })
  await choose(a, 30, 3_700_000)
  // Later, by a clock that is an hour late.
  cloud.clock = () => Date.now() + 3_600_000
  await choose(b, 0, 200_000)
  expect(await b.retention.getAccountRetention()).toEqual({ maxDays: 36500, maxCount: 100 })
  b.connection.isOffline = true
  expect(await b.retention.getAccountRetention()).toBe('unknown')
})

it('takes a choice of how long to keep clips that has no date yet, and none for later than it was made', async () => {
  const { on, retention } = device()
  const choose = (maxDays: number, setAt: number) =>
    on(() => retention.pushRetentionConfig({ maxDays, maxCount: 100, setAt }))
  const stored = () => cloud.fields('users/ann/config/retention')!
  cloud.clock = () => Date.now() - 1000
  await choose(30, 1)
  expect(stored()).toMatchObject({ maxDays: 30 })
  // The clock was a day ahead then.
  await choose(7, Date.now() + 86_400_000)
  expect(stored()).toMatchObject({ maxDays: 7 })
  expect(stored().setAt).toBeLessThan(Date.now())
})
