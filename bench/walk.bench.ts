import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { isDeepStrictEqual } from 'node:util'
import type { SyncState } from '../packages/shared/sync-records.ts'
import { isRecoveryCodeClip } from '../packages/shared/recovery-clip.ts'
import { isUnproven } from '../packages/shared/unproven-clips.ts'
import { startBridge } from '../main/bridge/bridge-transport.ts'
import { registerIpcHandlers } from '../main/bridge/register-handlers.ts'
import { computeClipHash } from '../main/core/content-hash.ts'
import { getSettings, updateSettings } from '../main/core/settings-store.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { configureMonitor } from '../main/services/settings-effects.ts'
import { createServices } from '../main/shell/start/create-services.ts'
import { wireEvents } from '../main/shell/start/event-wiring.ts'
import { createMemoryDesktop } from '../platform/memory/memory-desktop.ts'
import type { Wire } from '../test/cloud/wire.ts'
import { randomOf, type Random } from '../test/seeded-random.ts'
import type { Figure } from './figure.ts'
import { Helper, serve, takeRole } from './helper-process.ts'
import { startOwnCloud } from './own-cloud.ts'

/**
 * Three devices of one account do whatever users do, in any order, while lines are cut, programs are killed, the cloud is
 * full, and sync and encryption go on and off. Each is a process of its own, with the real client library, a folder, an id,
 * and a clock that is wrong by up to a year. In the end all of them must have the same library, with every text that nobody
 * deleted after it was copied last, and the next copy made on one must be there to paste on the others.
 * Nobody restores a backup: what the account had deleted since then comes back on that one device.
 *
 *     WALKS=200 npm run bench -- walk           # so many walks, AT_ONCE=4 of them side by side
 *     SEED=17 WALKS=1 npm run bench -- walk     # one of them again: the same steps, though never to the millisecond
 *
 * Starting devices takes longer than a walk: once they agree, they walk on from there.
 */
const WALKS = Number(process.env.WALKS) || 8
const AT_ONCE = Number(process.env.AT_ONCE) || 2
const FIRST = Number(process.env.SEED) || 1
const STEPS = 40
const WALKS_OF_ONE_ACCOUNT = 8
const DEVICES = 3
const CONTENTS = 12
const TEXTS = Array.from({ length: CONTENTS }, (_, at) => `text ${at}`)
const WRONG_BY = [0, 0, 90_000, 3_600_000, 86_400_000, 31_536_000_000]
/** What two devices do to one clip within less need not come out as either of them meant it. */
const APART_MS = 1000
/** Refused writes wait for a minute. */
const AGREE_LIMIT_MS = 180_000
/**
 * A copy can be pasted on the other devices within a second. With all cores busy only its arrival counts, and after a full
 * cloud the client library writes nothing for a minute.
 */
const HAND_ON_LIMIT_MS = 100_000
const STORIES = 'build/walks'
const EMAIL = 'ann@example.com'
const OTHER_EMAIL = 'bob@example.com'
const PASSWORD = 'correct horse'

/** The cloud, with a network for each device. */
async function serveCloud(): Promise<void> {
  const cloud = await startOwnCloud()
  const wires: Wire[] = []
  const { localId } = cloud.accounts.answer('signUp', { email: EMAIL, password: PASSWORD })
  const uid = localId as string
  cloud.accounts.answer('signUp', { email: OTHER_EMAIL, password: PASSWORD })
  const { rule } = cloud
  let fullUntil = 0
  cloud.rule = (operation, path, userId) =>
    operation === 'write' && Date.now() < fullUntil ? 'RESOURCE_EXHAUSTED' : rule(operation, path, userId)
  serve({
    async openWire() {
      wires.push(await cloud.openWire())
      return wires.at(-1)!.address
    },
    wire: (place: number, change: 'refuse' | 'restore' | 'silence') => wires[place]![change](),
    fill(ms: number) {
      fullUntil = Date.now() + ms
      return `for ${Math.round(ms)} ms`
    },
    withoutEncryption: () => cloud.put(`users/${uid}/e2e/disabled`, { at: 1 }),
    clips: () =>
      cloud.documents
        .all()
        .filter(({ name, fields }) => name.includes(`/users/${uid}/clipboard/`) && !isSet(fields.deletedAt))
        .map(({ fields }) => fields.hash?.stringValue)
        .toSorted(),
    /** What the cloud knows of each clip, for a look at what went wrong. */
    described: () =>
      cloud.documents
        .all()
        .filter(({ name }) => name.includes(`/users/${uid}/clipboard/`))
        .map(({ name }) => {
          const { hash, deletedAt, restoredAt, use, usedAt, isPinned, deviceId, syncedAt } = cloud.fields(
            name.slice(name.indexOf('/users/') + 1),
          )!
          const text = TEXTS.find((one) => computeClipHash('text', one) === hash)
          return JSON.stringify({ text, deletedAt, restoredAt, use, usedAt, isPinned, deviceId, syncedAt })
        }),
  })
}
const isSet = (value?: { nullValue?: unknown }) => value !== undefined && value.nullValue === undefined

/** What one device holds, as far as all must agree. */
type Holdings = Record<'clips' | 'collections' | 'members' | 'snippets' | 'websites' | 'hashes', string[]>

/** The program without its windows, on a desktop in memory. */
async function serveDevice(): Promise<void> {
  const { now } = Date
  const wrongBy = Number(process.env.WRONG_BY)
  Date.now = () => now() + wrongBy
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    console[method] = (...words: unknown[]) => process.send!({ name: 'log', answer: words.map(String).join(' ') })

  updateSettings({ notifyOnRemoteCopy: false, historyRetentionDays: 0, analyticsEnabled: false })
  const desktop = createMemoryDesktop({ secretKey: new Uint8Array(32) })
  await desktop.secrets.open()
  const library = new ClipboardDatabase()
  const services = createServices(desktop, startBridge(desktop), library)
  const { syncEngine, monitor } = services
  wireEvents(services)
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  const take = (channel: string, handler: unknown) => void handlers.set(channel, handler as () => unknown)
  registerIpcHandlers({ handle: take, onMessage: take }, services)
  configureMonitor(monitor, getSettings())
  monitor.start()
  void syncEngine.restoreAccount()
  // The first look finds what lay on the clipboard before: a deleted text does not come back by that.
  await monitor.captureNow()
  const page = desktop.windows.create('overlay', { bounds: { x: 0, y: 0, width: 9, height: 9 } })

  serve({
    ask: (channel: string, ...args: unknown[]) => handlers.get(channel)!(page, ...args),
    async copy(text: string) {
      desktop.clipboard.copy({ text })
      await monitor.captureNow()
    },
    async copyFile(name: string, content: string) {
      const path = join(process.env.XDG_CONFIG_HOME!, name)
      writeFileSync(path, content)
      desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(`${pathToFileURL(path).href}\r\n`) } })
      await monitor.captureNow()
    },
    clipboard: () => desktop.clipboard.now.text,
    state: () => syncEngine.getState(),
    wake: () => syncEngine.connectivityRestored(),
    holdings(): Holdings {
      const clips = library.getAllItems().filter(({ metadata }) => !isRecoveryCodeClip(metadata))
      const own = new Set(clips.map(({ hash }) => hash))
      return {
        clips: clips
          .map(
            ({ type, hash, content, isPinned, isFavorite }) =>
              (type === 'file' ? hash : content) +
              (isUnproven(hash) ? ' unproven' : '') +
              (isPinned ? ' pinned' : '') +
              (isFavorite ? ' ♥' : ''),
          )
          .toSorted(),
        hashes: clips.map(({ hash }) => hash).toSorted(),
        collections: library
          .getManualCollections()
          .map(({ id, name }) => `${name} ${id}`)
          .toSorted(),
        members: library
          .getManualMemberships()
          .filter(({ hash }) => own.has(hash))
          .map(({ collectionId, hash }) => `${collectionId} ${hash}`)
          .toSorted(),
        snippets: library
          .listSnippets()
          .map(({ id, trigger, body }) => `${trigger} ${body} ${id}`)
          .toSorted(),
        websites: getSettings().blockedWebsites,
      }
    },
  })
}

class Device {
  process!: Helper
  isCut = false
  constructor(
    readonly place: number,
    readonly env: Record<string, string>,
  ) {
    this.start()
  }
  start(): void {
    this.process = new Helper('device', this.env)
  }
  request = <Answer = unknown>(channel: string, ...args: unknown[]) => this.process.ask<Answer>('ask', channel, ...args)
  state = () => this.process.ask<SyncState>('state')
  holdings = () => this.process.ask<Holdings>('holdings')
}

interface Named {
  id: string
  hash: string
}

/** What users do, each with how often. Returns what it was done to, or nothing when there was nothing to do. */
const ACTIONS: [often: number, name: string, action: (device: Device, random: Random, walk: Walk) => unknown][] = [
  [
    30,
    'copy',
    async ({ process, place }, random, walk) => {
      const text = random.numbered('text', CONTENTS)
      await walk.touch(place, text)
      // Copied once more, what lies there already may count as no new copy: a deletion of before then takes it.
      const isThere = (await process.ask<string>('clipboard')) === text
      await process.ask('copy', text)
      if (!isThere) walk.copied.add(text)
      return text
    },
  ],
  [
    4,
    'copy a file',
    async ({ process }, random) => {
      const name = random.numbered('file', 3)
      await process.ask('copyFile', name, random.numbered('words', 2))
      return name
    },
  ],
  [
    2,
    'sign out and in',
    async (device, random) => {
      if (device.isCut) return undefined
      await device.request('sync:signOut')
      await wait(1000 * random.next() ** 2)
      await device.request('sync:signIn', EMAIL, PASSWORD)
      return 'done'
    },
  ],
  [5, 'pin', (device, random, walk) => walk.withClip(device, random, 'clipboard:togglePin')],
  [3, 'favourite', (device, random, walk) => walk.withClip(device, random, 'clipboard:toggleFavorite')],
  [12, 'delete', (device, random, walk) => walk.withClip(device, random, 'clipboard:delete')],
  [6, 'restore', (device, random, walk) => walk.withDeleted(device, random, 'trash:restore')],
  [3, 'erase', (device, random, walk) => walk.withDeleted(device, random, 'trash:purge')],
  [
    1,
    'restore all',
    async (device, _random, walk) => {
      await walk.touch(device.place)
      return device.request('trash:restoreAll')
    },
  ],
  [
    1,
    'erase all',
    async (device, _random, walk) => {
      await walk.touch(device.place)
      return device.request('trash:purgeAll')
    },
  ],
  [
    2,
    'clear history',
    async (device, _random, walk) => {
      // With sync off it clears this computer's history alone, and says so.
      if (!(await isSyncWanted(device))) return undefined
      await walk.touch(device.place)
      walk.copied.clear()
      const { token } = await device.request<{ token: string }>('clipboard:clearHistoryPreview')
      return device.request('clipboard:clear', token)
    },
  ],
  [4, 'new collection', (device, random) => device.request('collections:create', random.numbered('collection', 1e6))],
  [
    5,
    'rename collection',
    async (device, random) => {
      const collection = await anyCollection(device, random)
      return collection && device.request('collections:rename', collection.id, random.numbered('renamed', 1e6))
    },
  ],
  [
    1,
    'delete collection',
    async (device, random) => {
      const collection = await anyCollection(device, random)
      return collection && device.request('collections:delete', collection.id)
    },
  ],
  [
    6,
    'put into collection',
    async (device, random) => {
      const collection = await anyCollection(device, random)
      const clip = random.one(await clipsOf(device))
      return collection && clip && device.request('collections:addItem', collection.id, clip.id)
    },
  ],
  [
    2,
    'take out of collection',
    async (device, random) => {
      const collection = await anyCollection(device, random)
      const clip =
        collection &&
        random.one(await device.request<Named[]>('clipboard:search', { query: '', collectionId: collection.id }))
      return clip && device.request('collections:removeItem', collection.id, clip.id)
    },
  ],
  [5, 'new snippet', (device, random) => device.request('snippets:create', random.numbered(';t', 6), 'new')],
  [
    5,
    'edit snippet',
    async (device, random) => {
      const snippet = random.one(await device.request<Named[]>('snippets:list'))
      return snippet && device.request('snippets:update', snippet.id, { body: random.numbered('body', 1e6) })
    },
  ],
  [
    1,
    'delete snippet',
    async (device, random) => {
      const snippet = random.one(await device.request<Named[]>('snippets:list'))
      return snippet && device.request('snippets:delete', snippet.id)
    },
  ],
  [
    2,
    'block a website',
    (device, random) => device.request('settings:update', { blockedWebsites: [random.numbered('site', 1e6)] }),
  ],
  [
    3,
    'sync on or off',
    async (device) => {
      const cloudSyncEnabled = !(await isSyncWanted(device))
      await device.request('settings:update', { cloudSyncEnabled })
      return cloudSyncEnabled ? 'on' : 'off'
    },
  ],
  [1, 'sync again', (device) => device.request('sync:resync')],
  [
    1,
    'another person',
    async (device, random) => {
      if (device.isCut) return undefined
      for (const email of [OTHER_EMAIL, EMAIL]) {
        await device.request('sync:signOut')
        await device.request('sync:signIn', email, PASSWORD)
        await wait(1000 * random.next())
      }
      return 'done'
    },
  ],
  [2, 'full cloud', (_device, random, walk) => walk.cloud.ask('fill', 5000 * random.next())],
  [
    1,
    'new recovery code',
    async (device, _random, walk) => {
      const answer = await device.request<{ ok: boolean; recoveryCode?: string }>('e2ee:rotateRecovery')
      walk.recoveryCode = answer.recoveryCode ?? walk.recoveryCode
      return answer.ok
    },
  ],
  [
    1.5,
    'encryption on or off',
    async (device, _random, walk) => {
      const { e2ee, e2eeBlocked, enabled } = await device.state()
      if (device.isCut || !enabled || e2eeBlocked || e2ee === 'locked') return undefined
      const isOn = e2ee === 'unlocked'
      const answer = await device.request<{ ok: boolean; recoveryCode?: string }>(isOn ? 'e2ee:disable' : 'e2ee:setup')
      if (answer.recoveryCode) walk.recoveryCode = answer.recoveryCode
      return `${isOn ? 'off' : 'on'} ${JSON.stringify(answer)}`
    },
  ],
]
const TOTAL = ACTIONS.reduce((sum, [often]) => sum + often, 0)

const isSyncWanted = async (device: Device) =>
  (await device.request<{ cloudSyncEnabled: boolean }>('settings:get')).cloudSyncEnabled
const anyCollection = async (device: Device, random: Random) =>
  random.one(
    (await device.request<(Named & { kind: string })[]>('collections:list')).filter((one) => one.kind === 'manual'),
  )
const clipsOf = async (device: Device) =>
  (await device.request<Named[]>('clipboard:search', { query: '' })).filter(({ id }) => !id.startsWith('vellumate'))

class Walk {
  readonly story: string[] = []
  readonly #begun = performance.now()
  readonly devices: Device[] = []
  recoveryCode = ''
  /** Texts that nobody has deleted since they were copied last. */
  readonly copied = new Set<string>()
  /** When and where each text was last copied or deleted; under "" all of them. */
  readonly #touched = new Map<string, { place: number; at: number }>()

  constructor(readonly cloud: Helper) {}

  /** What is said again and again is told once. */
  tell(place: number | string, what: string): void {
    if (this.story.slice(-DEVICES).some((line) => line.endsWith(` ${place} ${what}`))) return
    this.story.push(`${((performance.now() - this.#begun) / 1000).toFixed(1).padStart(6)} ${place} ${what}`)
  }

  /** Waits until no other device has touched the text a moment ago. */
  async touch(place: number, text = ''): Promise<void> {
    const others = [...this.#touched].filter(([known, by]) => by.place !== place && (!text || !known || known === text))
    const last = Math.max(0, ...others.map(([, { at }]) => at))
    await wait(Math.max(0, last + APART_MS - performance.now()))
    this.#touched.set(text, { place, at: performance.now() })
  }

  async withClip(device: Device, random: Random, request: string) {
    const clip = random.one(await clipsOf(device))
    return clip && this.#with(device, request, clip)
  }
  async withDeleted(device: Device, random: Random, request: string) {
    const { items } = await device.request<{ items: Named[] }>('trash:list')
    const clip = random.one(items)
    return clip && this.#with(device, request, clip)
  }
  async #with(device: Device, request: string, clip: Named & { title?: string }) {
    const text = clip.title ?? clip.id
    await this.touch(device.place, text)
    if (['clipboard:delete', 'trash:purge'].includes(request)) this.copied.delete(text)
    const answer = await device.request(request, clip.id)
    return `${text} ${JSON.stringify(answer ?? null).slice(0, 80)}`
  }

  /** The user reads what sync has to say of the encryption, and does what it asks for. */
  async attend(device: Device): Promise<void> {
    const { userId, e2ee, e2eeBlocked } = await device.state()
    if (device.isCut) return
    if (!userId)
      await device
        .request('sync:signIn', EMAIL, PASSWORD)
        .catch((error: Error) => this.tell(device.place, error.message))
    if (e2ee !== 'locked') return
    const answer =
      e2eeBlocked === 'keywrap-removed'
        ? await device.request('e2ee:continueWithoutEncryption')
        : await device.request('e2ee:unlock', this.recoveryCode)
    this.tell(device.place, `attends to ${e2eeBlocked ?? e2ee}: ${JSON.stringify(answer)}`)
  }

  async cut(device: Device, random: Random): Promise<void> {
    device.isCut = !device.isCut
    const change = device.isCut ? 'refuse' : 'restore'
    this.tell(device.place, change)
    await this.cloud.ask('wire', device.place, change)
    if (!device.isCut && random.next() < 0.5) await this.attend(device)
  }

  async step(random: Random): Promise<void> {
    const device = random.one(this.devices)!
    const event = random.next()
    if (event < (device.isCut ? 0.25 : 0.08)) return this.cut(device, random)
    if (event > 0.97) {
      this.tell(device.place, 'killed')
      await device.process.kill()
      return device.start()
    }
    if (event > 0.96) {
      this.tell(device.place, 'sleeps and wakes up')
      await this.cloud.ask('wire', device.place, 'silence')
      return device.process.ask('wake')
    }
    let left = random.next() * TOTAL
    const [, name, action] = ACTIONS.find(([often]) => (left -= often) < 0)!
    try {
      const done = await action(device, random, this)
      if (done !== undefined) this.tell(device.place, `${name}: ${JSON.stringify(done)?.slice(0, 120)}`)
    } catch (error) {
      this.tell(device.place, `${name} failed: ${(error as Error).message.split('\n')[0]}`)
    }
    await wait(700 * random.next() ** 2)
  }

  /** What they disagree on; null when all have the same. */
  async difference(): Promise<string | null> {
    const states = await Promise.all(this.devices.map((device) => device.state()))
    const locked = states.findIndex(({ e2ee }) => e2ee === 'locked')
    if (locked >= 0) return `${locked} waits for its user, who has to see to the encryption`
    const [first, ...others] = await Promise.all(this.devices.map((device) => device.holdings()))
    const inCloud = await this.cloud.ask<string[]>('clips')
    for (const [kind, entries] of Object.entries(first!))
      for (const [place, other] of others.entries()) {
        const there = other[kind as keyof Holdings]
        if (isDeepStrictEqual(entries, there)) continue
        // One device can have twice what the others have once.
        const only = (these: string[], those: string[]) => {
          const left = [...those]
          return JSON.stringify(these.filter((one) => !left.includes(one) || !delete left[left.indexOf(one)]))
        }
        return `${kind}: only on 0: ${only(entries, there)}, only on ${place + 1}: ${only(there, entries)}`
      }
    if (!isDeepStrictEqual(inCloud, first!.hashes))
      return `the cloud has ${inCloud.length} clips, all others ${first!.hashes.length}`
    const lost = [...this.copied].filter((text) => !first!.hashes.includes(computeClipHash('text', text)))
    return lost.length > 0 ? `nobody has what was copied last: ${lost.join(', ')}` : null
  }

  async agree(): Promise<string | null> {
    const end = performance.now() + AGREE_LIMIT_MS
    for (let difference: string | null; ;) {
      for (const device of this.devices) await this.attend(device)
      await wait(1000)
      difference = await this.difference()
      if (!difference) {
        // What is still on its way would undo it.
        await wait(2000)
        difference = await this.difference()
        if (!difference) return null
      }
      if (performance.now() > end) return difference
    }
  }

  /** Returns which devices do not get a new copy onto their clipboard; null when all do. */
  async handOn(text: string, random: Random): Promise<string | null> {
    const from = random.one(this.devices)!
    this.tell(from.place, `copies ${text}`)
    await from.process.ask('copy', text)
    this.copied.add(text)
    const end = performance.now() + HAND_ON_LIMIT_MS
    for (;;) {
      const clipboards = await Promise.all(this.devices.map(({ process }) => process.ask<string>('clipboard')))
      if (clipboards.every((there) => there === text)) return null
      if (performance.now() > end) return `a copy did not reach all clipboards: ${clipboards.join(', ')}`
      await wait(100)
    }
  }
}

/** One account with its devices, which takes one walk after the other. */
class Account {
  readonly #folder = mkdtempSync(join(tmpdir(), 'vellumate-walk-'))
  readonly #cloud = new Helper('cloud')
  readonly #run = new Walk(this.#cloud)

  async #start(random: Random): Promise<void> {
    const { devices } = this.#run
    if (random.next() < 0.6) await this.#cloud.ask('withoutEncryption')
    for (let place = 0; place < DEVICES; place++) {
      const wrongBy = random.one(WRONG_BY)! * (random.next() < 0.5 ? 1 : -1)
      this.#run.tell(place, `clock wrong by ${wrongBy / 1000} s`)
      devices.push(
        new Device(place, {
          VELLUMATE_CLOUD_STAND_IN: await this.#cloud.ask<string>('openWire'),
          XDG_CONFIG_HOME: join(this.#folder, `${place}`),
          WRONG_BY: `${wrongBy}`,
          // Tools that look for the window in front of each copy would find none.
          PATH: this.#folder,
        }),
      )
    }
    for (const device of devices) {
      await device.request('sync:signIn', EMAIL, PASSWORD)
      this.#run.recoveryCode ||= (await device.state()).e2eeRecoveryCode ?? ''
    }
  }

  /** Resolves to everything that happened, and whether all devices had the same library in the end. */
  async walk(seed: number): Promise<{ isEqual: boolean; told: string[] }> {
    const random = randomOf(seed)
    const run = this.#run
    const { devices, story } = run
    story.length = 0
    try {
      if (devices.length === 0) await this.#start(random)
      for (let step = 0; step < STEPS; step++) await run.step(random)
      for (const device of devices) {
        if (device.isCut) await run.cut(device, random)
        await device.request('settings:update', { cloudSyncEnabled: true })
      }
      run.tell('all', 'are connected')
      const difference = (await run.agree()) ?? (await run.handOn(`copy of walk ${seed}`, random))
      run.tell('all', difference ?? 'agree')
      const states = await Promise.all(devices.map((device) => device.state()))
      const told = [
        ...story,
        ...(await this.#cloud.ask<string[]>('described')),
        ...states.map((state) => JSON.stringify(state)),
        ...devices.flatMap(({ process, place }) => process.told('log').map((line) => `log ${place} ${line as string}`)),
      ]
      return { isEqual: !difference, told }
    } catch (error) {
      return { isEqual: false, told: [...story, `${(error as Error).stack}`] }
    }
  }

  async end(): Promise<void> {
    await Promise.all([this.#cloud, ...this.#run.devices.map(({ process }) => process)].map((one) => one.kill()))
    rmSync(this.#folder, { recursive: true, force: true })
  }
}

export default async function measureWalks(): Promise<Figure[]> {
  const seeds = Array.from({ length: WALKS }, (_, at) => FIRST + at)
  const failed: number[] = []
  mkdirSync(STORIES, { recursive: true })
  async function walkInTurns(): Promise<void> {
    while (seeds.length > 0) {
      const account = new Account()
      const own = seeds.splice(0, WALKS_OF_ONE_ACCOUNT)
      for (let seed = own.shift(); seed !== undefined; seed = own.shift()) {
        const { isEqual, told } = await account.walk(seed)
        writeFileSync(join(STORIES, `${seed}.txt`), told.join('\n'))
        if (isEqual) continue
        failed.push(seed)
        // The others begin with libraries that are alike.
        seeds.unshift(...own.splice(0))
      }
      await account.end()
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, walkInTurns))
  return [
    {
      name: 'walks of three devices that end with different libraries',
      value: failed.length,
      unit: 'times',
      aim: 0,
      note: `of ${WALKS}; what happened in each: ${STORIES}${failed.map((seed) => ` SEED=${seed}`).join('')}`,
    },
  ]
}

await takeRole({ cloud: serveCloud, device: serveDevice })
