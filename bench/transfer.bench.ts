import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { STAND_IN_BACKEND } from '../main/core/configuration.ts'
import { AssetStore } from '../main/capture/files/asset-store.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { createCloud } from '../main/cloud/create-cloud.ts'
import { createFileSync } from '../main/sync/files/create-file-sync.ts'
import { encryptFileChunked } from '../main/sync/files/sealed-file.ts'
import { StorageGate } from '../main/sync/sending/storage-gate.ts'
import type { SyncContext } from '../main/sync/sync-context.ts'
import type { FileProgress } from '../packages/shared/sync-records.ts'
import type { Figure } from './figure.ts'

const MIB = 2 ** 20
const SIZE = 1024 * MIB

/** The cloud holds what it is sent in memory, which must not count as the program's. */
async function startCloud() {
  const cloud = spawn(process.execPath, ['scripts/cloud.mjs', '0'], { stdio: ['ignore', 'pipe', 'inherit'] })
  const [line] = (await once(cloud.stdout, 'data')) as [Buffer]
  return { address: /127\.0\.0\.1:\d+/.exec(line.toString())![0], end: () => cloud.kill() }
}

interface Watched {
  seconds: number
  /** Bytes more than before, at the most. */
  memory: number
  block: number
  /** The longest time without news. */
  silence: number
}

async function watch(tellsOf: (listener: (progress: FileProgress) => void) => void, work: () => Promise<unknown>) {
  const before = process.memoryUsage.rss()
  const found: Watched = { seconds: 0, memory: 0, block: 0, silence: 0 }
  const timer = setInterval(() => {
    found.memory = Math.max(found.memory, process.memoryUsage.rss() - before)
  }, 20)
  const delay = monitorEventLoopDelay({ resolution: 1 })
  const start = performance.now()
  let last = start
  let furthest = 0
  tellsOf(({ loaded, done }) => {
    if (!done && loaded < furthest) throw new Error('progress ran backwards')
    furthest = loaded
    found.silence = Math.max(found.silence, performance.now() - last)
    last = performance.now()
  })
  delay.enable()
  await work()
  delay.disable()
  clearInterval(timer)
  found.seconds = (performance.now() - start) / 1000
  found.block = delay.max / 1e6
  return found
}

export default async function measureTransfers(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'vellumate-transfer-'))
  process.env.XDG_CONFIG_HOME = folder
  const standIn = await startCloud()
  try {
    const cloud = await createCloud({ configuration: STAND_IN_BACKEND, standIn: standIn.address })
    const user = await cloud.identity.signUp('ann@example.com', 'correct horse')
    const library = new ClipboardDatabase()
    const assets = new AssetStore({
      rootDir: join(folder, 'Vellumate/vellumate-assets'),
      materializedRootDir: join(folder, 'Vellumate/vellumate-files'),
    })
    const key = randomBytes(32)
    let tell: (progress: FileProgress) => void = () => {}
    const callbacks = { remoteRefresh() {}, fileProgress: (progress: FileProgress) => tell(progress) }
    const files = createFileSync({
      library,
      assets,
      session: { cloud, user },
      held: { key, keyId: 'one', owner: user.uid },
      encryption: { accountRequiresEncryption: () => true },
      storageGate: new StorageGate(),
      published: { get: () => ({ enabled: true }) },
      callbacks: () => callbacks,
    } as unknown as SyncContext)
    const listen = (listener: typeof tell) => void (tell = listener)

    async function transfer(name: string, size: number) {
      const path = join(folder, name)
      const piece = randomBytes(Math.min(size, 64 * MIB))
      for (let written = 0; written < size; written += piece.length) appendFileSync(path, piece)

      const start = performance.now()
      const kept = await assets.prepareOne(name, path, 0)
      await encryptFileChunked(kept.snapshotPath, join(folder, 'sealed'), key)
      const local = (performance.now() - start) / 1000
      rmSync(join(folder, 'sealed'))

      const metadata = { totalSize: size, localAssets: [kept] }
      const sent = library.upsertItem({ id: name, type: 'file', content: JSON.stringify([path]), metadata })
      let uploaded = sent
      const up = await watch(listen, async () => {
        const { item, skipped } = await files.prepareFileAssets(sent, sent.id)
        if (skipped[0]) throw new Error(skipped[0].reason)
        uploaded = item
      })
      rmSync(path)
      await assets.removeClip(name)
      const received = {
        ...uploaded,
        id: `${name}-received`,
        content: '',
        metadata: { files: uploaded.metadata.files },
      }
      const down = await watch(listen, async () => {
        const [found] = await files.materializeFileClip(received)
        if ((await stat(found!)).size !== size) throw new Error('The file is not whole.')
      })
      await assets.removeClip(received.id)
      return { local, up, down }
    }

    /** As from a file manager: a whole selection. */
    async function transferMany(count: number) {
      const paths = Array.from({ length: count }, (_, at) => join(folder, `photo-${at}.jpg`))
      for (const path of paths) writeFileSync(path, randomBytes(2000))
      const localAssets = await Promise.all(paths.map((path, at) => assets.prepareOne('many', path, at)))
      const clip = {
        id: 'many',
        type: 'file',
        content: JSON.stringify(paths),
        metadata: { paths, localAssets },
      } as const
      const sent = library.upsertItem(clip)
      for (const path of paths) rmSync(path)
      const { metadata } = (await files.prepareFileAssets(sent, sent.id)).item
      const received = library.upsertItem({ type: 'file', content: '', metadata: { files: metadata.files } })
      if ((await files.materializeFileClip(received)).length < count) throw new Error('Some files are missing.')
    }
    const start = performance.now()
    const cpu = process.cpuUsage()
    await transferMany(400)
    const many = (performance.now() - start) / 1000
    const { user: working, system } = process.cpuUsage(cpu)

    await transfer('small', 20 * MIB)
    await transfer('warm', 256 * MIB)
    const { local, up, down } = await transfer('large', SIZE)
    const rows = (name: string, { seconds, memory, block, silence }: Watched): Figure[] => [
      { name, value: seconds, unit: 's', aim: 2 * local },
      { name: '  memory more than before', value: memory / MIB, unit: 'MB', aim: 64 },
      { name: '  the longest block of the event loop', value: block, unit: 'ms', aim: 30 },
      { name: '  the longest time without progress', value: silence, unit: 'ms', aim: 250 },
    ]
    await cloud.close()
    return [
      { name: '400 small files from one device to another', value: many, unit: 's', aim: 30 },
      { name: '  processor time', value: (working + system) / 1e6, unit: 's', aim: 17 },
      { name: '1 GiB copied and sealed locally', value: local, unit: 's' },
      ...rows('1 GiB to the cloud, sealed', up),
      ...rows('1 GiB from the cloud, opened and checked', down),
    ]
  } finally {
    standIn.end()
    rmSync(folder, { recursive: true, force: true })
  }
}
