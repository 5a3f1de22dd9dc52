import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { computeClipHash } from '../main/core/content-hash.ts'
import { markBackfillDone, setPullCursor } from '../main/core/sync-progress.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { startBridge } from '../main/bridge/bridge-transport.ts'
import { getSettings, updateSettings } from '../main/core/settings-store.ts'
import { configureMonitor } from '../main/services/settings-effects.ts'
import { TIMELINE_DONE } from '../main/shell/start/account-tasks.ts'
import { createServices } from '../main/shell/start/create-services.ts'
import { wireEvents } from '../main/shell/start/event-wiring.ts'
import { markDone } from '../main/shell/start/one-time-tasks.ts'
import { createMemoryDesktop } from '../platform/memory/memory-desktop.ts'
import { processorTime } from '../test/processor-time.ts'
import type { Figure } from './figure.ts'
import { Helper, serve, takeRole } from './helper-process.ts'
import { startOwnCloud } from './own-cloud.ts'
import { fillLibrary, writtenClips } from './written-library.ts'

/**
 * Two devices and their cloud, each a process of its own. The devices run the whole core: a copy is made on the one's
 * clipboard, and looked for on the other's.
 */
const HISTORY = 100_000
const FIRST_DOWNLOAD = 10_000
const DAY = 200
const COPIES = 30
/** Longer than a copy waits for what is found out about it. */
const BETWEEN_COPIES_MS = 2500
/** Processor time in a second of a program that has nothing to do. */
const IDLE_MS = 15
/** Of every account. */
const PASSWORD = 'correct horse'

/** The cloud, with a history that no client has to upload first. */
async function serveCloud(): Promise<void> {
  const cloud = await startOwnCloud()
  const allow = cloud.rule
  let operations: string[] = []
  cloud.rule = (operation, path, uid) => {
    operations.push(`${operation} ${path.split('/').slice(2, 3)}`)
    return allow(operation, path, uid)
  }

  serve({
    address: () => cloud.address,
    account(email: string) {
      const { localId } = cloud.accounts.answer('signUp', { email, password: PASSWORD })
      // Without encryption: the history below is not sealed.
      cloud.put(`users/${localId as string}/e2e/disabled`, { at: 1 })
      return localId
    },
    /** Clips of another device, the last one now; `round` makes them others than those of before. Returns how many differ. */
    fill(uid: string, count: number, round: number, isRecent = false) {
      const now = Date.now()
      const contents = new Set<string>()
      let place = 0
      for (const clip of writtenClips(count, now)) {
        const { type = 'text', metadata: { imagePath: _there, ...metadata } = {}, createdAt: at } = clip
        const content = type === 'image' || type === 'file' ? '' : `${clip.content} ${round}`
        const hash = computeClipHash(type, content || `${type} ${place} ${round}`)
        if (contents.has(hash)) continue
        contents.add(hash)
        const id = `${round}-${place++}`
        const syncedAt = new Date(isRecent ? now : at!)
        const times = { createdAt: at, updatedAt: at, contentEventAt: at, deletedAt: null }
        const flags = { copyCount: 1, isPinned: false, isFavorite: false, deviceId: 'phone', enc: null }
        cloud.put(`users/${uid}/clipboard/${id}`, {
          ...clip,
          ...times,
          ...flags,
          id,
          hash,
          content,
          metadata,
          syncedAt,
        })
      }
      return contents.size
    },
    operations() {
      const made = operations
      operations = []
      return made
    },
  })
}

/** The program without its windows, on a desktop in memory. */
async function serveDevice(): Promise<void> {
  updateSettings({ notifyOnRemoteCopy: false, historyRetentionDays: 0, analyticsEnabled: false })
  const desktop = createMemoryDesktop({ secretKey: new Uint8Array(32) })
  await desktop.secrets.open()
  const library = new ClipboardDatabase()
  const services = createServices(desktop, startBridge(desktop), library)
  const { syncEngine, monitor } = services
  wireEvents(services)
  configureMonitor(monitor, getSettings())
  monitor.start()
  const { clipboard } = desktop
  clipboard.on('changed', () =>
    process.send!({ name: 'clipboard', answer: { text: clipboard.now.text, at: Date.now() } }),
  )
  let longest = 0
  const clips = () => library.getStats().totalItems

  serve({
    /** The account's history up to now has been exchanged before. */
    markSynced(uid: string) {
      setPullCursor(uid, Date.now())
      markBackfillDone(uid)
      markDone(TIMELINE_DONE)
    },
    /** An opened library first has a look at all of its clips. */
    async untilIdle() {
      for (let used = Infinity; used > IDLE_MS;) {
        const before = process.cpuUsage()
        await wait(1000)
        used = process.cpuUsage(before).user / 1000
      }
    },
    async signIn(email: string, password: string) {
      await syncEngine.signIn(email, password)
      while (!syncEngine.getState().enabled) await wait(5)
    },
    goOn: () => syncEngine.enable(),
    copy(text: string) {
      clipboard.copy({ text })
      return Date.now()
    },
    clips,
    async untilClips(count: number) {
      while (clips() < count) await wait(5)
    },
    /** How long everything else waits at most, in processor time: other programs must not count. */
    watchDelay() {
      let last = processorTime()
      setInterval(() => {
        const now = processorTime()
        longest = Math.max(longest, now - last)
        last = now
      }, 1)
    },
    longestDelay: () => longest,
    async processorShare(seconds: number) {
      const before = process.cpuUsage()
      await wait(seconds * 1000)
      const { user, system } = process.cpuUsage(before)
      return (user + system) / 1e4 / seconds
    },
  })
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

const countEach = (entries: readonly string[]) =>
  [...new Set(entries)].map((entry) => `${entries.filter((one) => one === entry).length} ${entry}`).join(', ')

export default async function measureSync(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'vellumate-sync-'))
  const helpers: Helper[] = []
  const start = (role: string, env?: Record<string, string>) => {
    const helper = new Helper(role, env)
    helpers.push(helper)
    return helper
  }
  try {
    const cloud = start('cloud')
    const VELLUMATE_CLOUD_STAND_IN = await cloud.ask<string>('address')
    const device = (name: string) => start('device', { VELLUMATE_CLOUD_STAND_IN, XDG_CONFIG_HOME: join(folder, name) })
    const uid = await cloud.ask<string>('account', 'ann@example.com')
    const size = await cloud.ask<number>('fill', uid, HISTORY, 1)
    process.env.XDG_CONFIG_HOME = join(folder, 'one')
    fillLibrary(HISTORY)
    cpSync(join(folder, 'one'), join(folder, 'two'), { recursive: true })
    const [one, two] = [device('one'), device('two')]
    for (const each of [one, two]) {
      await each.ask('markSynced', uid)
      await each.ask('signIn', 'ann@example.com', PASSWORD)
    }
    await Promise.all([one.ask('untilIdle'), two.ask('untilIdle')])

    const waits: number[] = []
    for (let i = 0; i < COPIES; i++) {
      if (i === COPIES - 1) await cloud.ask('operations')
      const copiedAt = await one.ask<number>('copy', `copy ${i}`)
      const { at } = await two.heard<{ text: string; at: number }>('clipboard', ({ text }) => text === `copy ${i}`)
      waits.push(at - copiedAt)
      await wait(BETWEEN_COPIES_MS)
    }
    const operations = await cloud.ask<string[]>('operations')
    const idle = await two.ask<number>('processorShare', 10)

    const before = await two.ask<number>('clips')
    two.end()
    const changes = await cloud.ask<number>('fill', uid, DAY, 2, true)
    const again = device('two')
    await again.ask('clips')
    const back = performance.now()
    await again.ask('goOn')
    await again.ask('untilClips', before + changes)
    const caughtUp = (performance.now() - back) / 1000
    one.end()
    again.end()

    const other = await cloud.ask<string>('account', 'new@example.com')
    const count = await cloud.ask<number>('fill', other, FIRST_DOWNLOAD, 3)
    const fresh = device('three')
    await fresh.ask('clips')
    const signedInAt = performance.now()
    await fresh.ask('signIn', 'new@example.com', PASSWORD)
    // From here on: loading the cloud's client library takes a moment once.
    await fresh.ask('watchDelay')
    await fresh.ask('untilClips', count)
    const downloaded = (performance.now() - signedInAt) / 1000

    const thousands = (value: number) => value.toLocaleString('en')
    const figures: Figure[] = [
      {
        name: "from a copy on one device to the other's clipboard",
        value: median(waits),
        unit: 'ms',
        aim: 300,
        note: `${thousands(size)} clips; the cloud was asked: ${countEach(operations)}`,
      },
      { name: 'processor time of a program that listens', value: idle, unit: '%', aim: 0.5 },
      { name: `catching up with ${changes} changes`, value: caughtUp, unit: 's', aim: 3 },
      { name: `first download of ${thousands(count)} clips`, value: downloaded, unit: 's', aim: 60 },
      { name: '  the longest wait beside it', value: await fresh.ask('longestDelay'), unit: 'ms', aim: 30 },
    ]
    return figures
  } finally {
    for (const helper of helpers) helper.end()
    rmSync(folder, { recursive: true, force: true })
  }
}

await takeRole({ cloud: serveCloud, device: serveDevice })
