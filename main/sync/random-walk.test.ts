import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { textClip } from '../../test/library-fixture.ts'
import { currentHome } from '../../test/device-folder.ts'
import { MemoryCloud, quiet } from '../../test/memory-cloud.ts'
import { syncingDevice } from '../../test/syncing-device.ts'
import { collectionHandlers } from '../bridge/collection-handlers.ts'
import { deletionHandlers } from '../bridge/deletion-handlers.ts'
import { computeClipHash } from '../core/content-hash.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import { clearBackfill } from '../core/sync-progress.ts'
import { randomOf } from '../../test/seeded-random.ts'
import type { CoreServices } from '../services/core-services.ts'
import { createShareSync } from '../sharing/share-sync.ts'

/**
 * Three devices of one account do whatever users do, in any order, while they go offline, lose answers, restart and are
 * killed. Then all of them connect, and must agree. `WALKS=50 npx vitest run random-walk` tries more of them.
 */
const STEPS = 300
const CONTENTS = 24

const nobody = new Proxy({}, { get: () => () => null })
const asking = null as never

/** What the pages and the capture ask of the program on one device. */
function run(cloud: MemoryCloud, home?: string) {
  const device = syncingDevice(cloud, home)
  const { context, library, on } = device
  const services = {
    library,
    sharing: createShareSync({ syncEngine: { getState: device.state, getFirestoreContext: () => null }, library }),
    syncEngine: {
      getState: device.state,
      holdNews: context.pull.holdNews,
      ...context.push,
      ...context.deletion,
      ...context.historyClear,
      ...context.collections,
      ...context.memberships,
    },
    events: nobody,
    tray: nobody,
    overlay: nobody,
    pasteQueue: nobody,
  } as unknown as CoreServices
  const bin = deletionHandlers(services)
  const shelf = collectionHandlers(services)
  return { ...device, context, library, on, bin, shelf }
}
type Device = ReturnType<typeof run>

let now: number
/** How far each device's clock is off, by its home. */
const clocks = new Map<string, number>()
let cloud: MemoryCloud
let devices: Device[]
/** What was still under way on them goes no further. */
const ended = new WeakSet<Device>()

beforeEach(() => {
  now = Date.UTC(2026, 0, 1)
  // Time goes on with every look at the clock, and jumps between the operations.
  vi.spyOn(Date, 'now').mockImplementation(() => ++now + (clocks.get(currentHome() ?? '') ?? 0))
  for (const method of ['log', 'warn', 'info'] as const) vi.spyOn(console, method).mockReturnValue()
  copied.clear()
  deleted.clear()
  cloud = new MemoryCloud()
  cloud.clock = () => now
  clocks.clear()
  devices = [run(cloud), run(cloud), run(cloud)]
})
afterEach(() => devices.forEach((one) => one.remove()))

/** Two systems on one computer, no time server, a wrong time zone or day. */
const WRONG_BY = [0, 0, 90_000, 3_600_000, 86_400_000]

type Random = ReturnType<typeof randomOf>

const hashes = Array.from({ length: CONTENTS }, (_, i) => computeClipHash('text', `text ${i}`))
/** Contents that users pin, or make favourites. */
const PINNED = hashes.slice(0, 4)
/** Contents that somebody has copied, and those that somebody has deleted. */
const copied = new Set<string>()
const deleted = new Set<string>()
const numbered = (word: string, random: Random, count: number) => `${word} ${Math.floor(random.next() * count)}`
const anyClip = ({ library }: Device, random: Random) => random.one(library.getAllItems())
const anyCollection = ({ library }: Device, random: Random) => random.one(library.getManualCollections())
const anyDeleted = async ({ bin }: Device, random: Random) =>
  random.one((await bin['trash:list'](asking, undefined)).items)

/** What users do, each with how often. */
const ACTIONS: [often: number, name: string, action: (device: Device, random: Random) => unknown][] = [
  [
    30,
    'copy',
    async (device, random) => {
      const { context, library } = device
      const clip = library.upsertItem(textClip(numbered('text', random, CONTENTS)))
      copied.add(clip.hash)
      context.push.noteCopy(clip)
      // It goes up once it is known where it came from.
      if (random.next() < 0.3) await quiet(60)
      if (!ended.has(device)) await context.push.pushItem(clip, { handoff: true })
    },
  ],
  [
    1.5,
    'sign out and in',
    async (device, random) => {
      const { session } = device.context
      const { user } = session
      if (!user || device.connection.isOffline) return
      device.on(() => {
        device.forgetAccount()
        device.stopListening()
        Object.assign(session, { user: null })
        device.disable()
        clearBackfill()
      })
      await quiet(Math.floor(80 * random.next()))
      if (ended.has(device)) return
      Object.assign(session, { user })
      await device.enable()
    },
  ],
  [
    0.7,
    'turn encryption off',
    async (device) => {
      const { context } = device
      if (device.connection.isOffline || !context.session.user) return
      device.disable()
      await context.historyWipe.sendAllAgain('ann')
      await context.historyWipe.wipeCloudHistory(null)
      if (!ended.has(device)) await device.enable()
    },
  ],
  [
    4,
    'pin',
    ({ library, context }, random) => {
      const clip = library.getItemByHash(random.one(PINNED)!)
      if (!clip) return
      const isPin = random.next() < 0.5
      const changed = isPin ? library.togglePin(clip.id) : library.toggleFavorite(clip.id)
      return context.push.pushItem(changed!, { flags: [isPin ? 'isPinned' : 'isFavorite'] })
    },
  ],
  [
    6,
    'find something out',
    (device, random) => {
      const clip = anyClip(device, random)
      if (!clip) return
      device.library.mergeItemMetadata(clip.id, { pageTitle: numbered('title', random, 1e6) })
      return device.context.push.patchItemMetadata(device.library.getItem(clip.id)!)
    },
  ],
  [
    10,
    'delete',
    (device, random) => {
      const clip = anyClip(device, random)
      if (!clip) return
      deleted.add(clip.hash)
      return device.bin['clipboard:delete'](asking, clip.id)
    },
  ],
  [
    6,
    'restore',
    async (device, random) => {
      const item = await anyDeleted(device, random)
      return item && device.bin['trash:restore'](asking, item.id)
    },
  ],
  [
    3,
    'erase',
    async (device, random) => {
      const item = await anyDeleted(device, random)
      return item && device.bin['trash:purge'](asking, item.id)
    },
  ],
  [1, 'restore all', ({ bin }) => bin['trash:restoreAll']()],
  [1, 'erase all', ({ bin }) => bin['trash:purgeAll']()],
  [
    1,
    'clear history',
    async ({ bin }) => {
      for (const hash of hashes) deleted.add(hash)
      const { token } = await bin['clipboard:clearHistoryPreview']()
      return bin['clipboard:clear'](asking, token)
    },
  ],
  [
    3,
    'new collection',
    ({ shelf }, random) => shelf['collections:create'](asking, numbered('collection', random, 1e6)),
  ],
  [
    3,
    'rename collection',
    (device, random) => {
      const collection = anyCollection(device, random)
      return collection && device.shelf['collections:rename'](asking, collection.id, numbered('renamed', random, 1e6))
    },
  ],
  [
    1,
    'delete collection',
    (device, random) => {
      const collection = anyCollection(device, random)
      return collection && device.shelf['collections:delete'](asking, collection.id)
    },
  ],
  [
    6,
    'put into collection',
    (device, random) => {
      const [collection, clip] = [anyCollection(device, random), anyClip(device, random)]
      return collection && clip && device.shelf['collections:addItem'](asking, collection.id, clip.id)
    },
  ],
  [
    3,
    'take out of collection',
    ({ library, shelf }, random) => {
      const member = random.one(library.getManualMemberships())
      const clip = member && library.getItemByHash(member.hash)
      return clip && shelf['collections:removeItem'](asking, member.collectionId, clip.id)
    },
  ],
  [
    4,
    'new snippet',
    ({ context, library }, random) => {
      const trigger = numbered('trigger', random, 6)
      return library.findSnippet(trigger) ?? context.snippets.pushSnippet(library.createSnippet({ trigger, body: '' }))
    },
  ],
  [
    3,
    'edit snippet',
    ({ context, library }, random) => {
      const snippet = random.one(library.listSnippets())
      const body = numbered('body', random, 1e6)
      return snippet && context.snippets.pushSnippet(library.updateSnippet(snippet.id, { body })!)
    },
  ],
  [
    2,
    'delete snippet',
    ({ context, library }, random) => {
      const snippet = random.one(library.listSnippets())
      return snippet && library.deleteSnippet(snippet.id) && context.snippets.deleteCloudSnippet(snippet.id)
    },
  ],
  [
    1,
    'block a website',
    ({ context }, random) => {
      updateSettings({ blockedWebsites: [numbered('site', random, 1e6)] })
      return context.captureRules.pushCaptureRulesConfig()
    },
  ],
]
const TOTAL = ACTIONS.reduce((sum, [often]) => sum + often, 0)

function anyAction(random: Random) {
  let left = random.next() * TOTAL
  return ACTIONS.find(([often]) => (left -= often) < 0)!
}

/** The program ends, by itself or killed, and restarts with the same data. What waited in the client is lost. */
async function restart(device: Device): Promise<Device> {
  ended.add(device)
  device.on(device.disable)
  device.connection.isOffline = true
  await device.connection.close()
  await quiet(20)
  device.library.close()
  const next = run(cloud, device.home)
  await next.enable()
  return next
}

/** What one device holds, as far as all must agree. */
function holdings({ library, on }: Device) {
  const own = library.listCollections().filter(({ isSystem }) => !isSystem)
  return {
    clips: library
      .getAllItems()
      .map(({ content }) => content)
      .toSorted(),
    collections: own.map(({ id, name }) => `${id} ${name}`).toSorted(),
    members: library
      .getManualMemberships()
      .map(({ collectionId, hash }) => `${collectionId} ${hash}`)
      .toSorted(),
    snippets: library.listSnippets().map(({ id, trigger, body }) => `${trigger} ${body} ${id}`),
    websites: on(() => getSettings().blockedWebsites),
  }
}

async function walk(seed: number): Promise<void> {
  const random = randomOf(seed)
  const story: string[] = []
  for (const { home } of devices) clocks.set(home, random.one(WRONG_BY)! * (random.next() < 0.5 ? 1 : -1))
  await Promise.all(devices.map((device) => device.enable()))
  for (let step = 0; step < STEPS; step++) {
    now += random.next() < 0.05 ? 3_600_000 * random.next() : 5000 * random.next() ** 4
    const place = Math.floor(random.next() * devices.length)
    const device = devices[place]!
    const event = random.next()
    const isOffline = device.connection.isOffline
    if (event < 0.04) {
      story.push(`${place} ${isOffline ? 'online' : 'offline'}`)
      if (isOffline) device.connection.goOnline()
      else device.connection.isOffline = true
    } else if (event < 0.05) {
      story.push(`${place} restart`)
      devices[place] = await restart(device)
    } else if (event < 0.07) device.connection.lostAnswers = 1
    else {
      const [, name, action] = anyAction(random)
      // What else is done while nobody is signed in is for that device alone.
      if (!device.context.session.user && name !== 'copy') continue
      story.push(`${place} ${name}${isOffline ? ' (offline)' : ''}`)
      const done = device.on(() => action(device, random))
      if (random.next() < 0.7) await done
      else Promise.resolve(done).catch(() => {})
      if (random.next() < 0.5) await quiet(Math.floor(40 * random.next()))
    }
  }
  for (const device of devices) device.connection.goOnline()
  await quiet()
  for (let round = 0; round < 6; round++) {
    now += 15_000
    for (const { on, context } of devices) on(context.pending.tick)
    await quiet()
  }

  const told = process.env.SEED ? story.join('\n') : `SEED=${seed}`
  for (const { library } of devices)
    for (const hash of copied) if (!deleted.has(hash)) expect(library.hasItemWithHash(hash), told).toBe(true)
  for (const hash of PINNED) {
    const clips = devices.map(({ library }) => library.getItemByHash(hash))
    const flags = clips.map((clip) => `${clip?.isPinned} ${clip?.isFavorite}`)
    if (clips.every(Boolean)) expect(new Set(flags).size, `${told}: flags of ${clips[0]!.content}`).toBe(1)
  }
  const [first, ...others] = devices.map(holdings)
  const inCloud = cloud
    .in('users/ann/clipboard')
    .filter(({ fields }) => !fields.deletedAt)
    .map(({ fields }) => fields.content)
  for (const other of others) expect(other, told).toEqual(first)
  expect(inCloud.toSorted(), told).toEqual(first!.clips)
}

const walks = Number(process.env.WALKS) || 2
const first = Number(process.env.SEED) || 1
it.each(Array.from({ length: walks }, (_, i) => first + i))('agree after the walk of seed %i', walk, 120_000)
