import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { listBackups, runRotatingBackup, startBackupSchedule } from './backups.ts'
import { ensureDatabaseHealthy, nativeSqliteLoadUserMessage, runBackgroundIntegrityCheck } from './database-health.ts'
import { isNativeModuleLoadError, passesQuickCheck } from './database-probes.ts'
import * as files from '../../core/whole-files.ts'
import * as thread from '../store/database-thread.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'

vi.mock('../store/database-thread.ts', async (original) => {
  const real = await original<typeof thread>()
  return { workOnDatabase: vi.fn(real.workOnDatabase) }
})
vi.mock('../../core/whole-files.ts', async (original) => {
  const real = await original<typeof files>()
  return { ...real, makeWhole: vi.fn(real.makeWhole) }
})

const DAY = 86_400_000
const NOW = Date.UTC(2026, 2, 1, 8, 15, 30)
let place: ReturnType<typeof libraryFolder>
let path: string
beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  place = libraryFolder()
  path = join(place.folder, 'vellumate.db')
})
afterEach(() => {
  vi.restoreAllMocks()
  place.remove()
})

/** A closed library with one clip, and a backup of it from each of the last days. */
async function libraryWithBackups(days = 1) {
  const library = place.open()
  library.upsertItem(textClip('kept'))
  for (let day = 0; day < days; day++) {
    await runRotatingBackup(library, NOW + day * DAY)
    utimesSync(listBackups()[0]!, 0, 0)
  }
  library.upsertItem(textClip('copied since'))
  for (let at = 0; at < 400; at++) library.upsertItem(textClip(`filler ${at} ${'x'.repeat(500)}`))
  library.close()
}

const overwrite = (file: string, from: number, bytes: number) => {
  const handle = openSync(file, 'r+')
  writeSync(handle, Buffer.alloc(bytes, 0xa5), 0, bytes, from)
  closeSync(handle)
}
const titles = () => {
  const library = place.open()
  return library.getAllItems().map(({ title }) => title)
}
const setAside = () => readdirSync(place.folder).filter((name) => /\.corrupt-[^.]*Z$/.test(name))

describe('before the library is opened', () => {
  it.each<[string, () => void]>([
    ['overwritten from its start', () => overwrite(path, 0, 4096)],
    [
      'replaced by something else',
      () => writeFileSync(path, 'no database at all, but a text of some length'.repeat(99)),
    ],
    ['cut off within its first page', () => truncateSync(path, 1000)],
    ['emptied', () => truncateSync(path, 0)],
    ['left without its tables', () => overwrite(path, 100, 3000)],
  ])('a file that was %s makes room for the newest backup', async (_damage, damage) => {
    await libraryWithBackups()
    damage()
    const damaged = readFileSync(path)
    const [backup] = listBackups()
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true, restoredFrom: backup })
    expect(titles()).toEqual(['kept'])
    expect(readFileSync(join(place.folder, setAside()[0]!)).equals(damaged)).toBe(true)
  })

  it('takes the next backup when the newest does not open, and restarts without any', async () => {
    await libraryWithBackups(2)
    const [newest, older] = listBackups()
    writeFileSync(newest!, 'torn')
    writeFileSync(path, 'torn')
    writeFileSync(`${path}-wal`, 'of the damaged library')
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true, restoredFrom: older })
    expect(existsSync(`${path}-wal`)).toBe(false)
    writeFileSync(older!, 'torn')
    writeFileSync(path, 'torn')
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: false, unrecoverable: true })
    expect(titles()).toEqual([])
  })

  it('starts with no empty library because the disk is too full for the backup', async () => {
    await libraryWithBackups()
    writeFileSync(path, 'torn')
    vi.mocked(files.makeWhole).mockRejectedValueOnce(Object.assign(new Error(), { code: 'ENOSPC' }))
    await expect(ensureDatabaseHealthy(path)).rejects.toMatchObject({ code: 'ENOSPC' })
    expect(await ensureDatabaseHealthy(path)).toMatchObject({ ok: true, restoredFrom: listBackups()[0] })
    expect(titles()).toEqual(['kept'])
  })

  it('leaves a sound library, a first start and what it cannot examine alone', async () => {
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
    mkdirSync(place.folder, { recursive: true })
    writeFileSync(path, '')
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
    new Database(path).exec('PRAGMA journal_mode = WAL').close()
    expect(statSync(path).size).toBe(4096)
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
    await libraryWithBackups()
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
    // Another program holds the file; the disk is full.
    for (const code of ['SQLITE_BUSY', 'SQLITE_IOERR_SHMSIZE', 'SQLITE_FULL']) {
      vi.mocked(thread.workOnDatabase).mockRejectedValueOnce(Object.assign(new Error(), { code }))
      expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
    }
    expect(setAside()).toEqual([])
  })

  it('asks the sqlite3 shell when the engine does not load', async () => {
    await libraryWithBackups()
    vi.mocked(thread.workOnDatabase).mockRejectedValue(new Error('dlopen(x.node): incompatible architecture'))
    expect(await passesQuickCheck(path)).toBe(true)
    const search = process.env.PATH
    process.env.PATH = place.folder
    try {
      // Neither can look: that is no damage.
      expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
      expect(await runBackgroundIntegrityCheck(path, () => expect.unreachable())).toBe(true)
    } finally {
      process.env.PATH = search
      vi.mocked(thread.workOnDatabase).mockReset()
    }
  })
})

describe('while the library is open', () => {
  it('finds damage inside the file and prepares the newest whole backup, with what came since, for the next start', async () => {
    await libraryWithBackups(2)
    const [newest, older] = listBackups()
    for (const file of [path, newest!]) overwrite(file, statSync(file).size - 3 * 4096, 2 * 4096)
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
    const onCorruption = vi.fn()
    expect(await runBackgroundIntegrityCheck(path, onCorruption)).toBe(false)
    expect(onCorruption).toHaveBeenCalledExactlyOnceWith({ restoredFrom: older })
    const restored = titles()
    expect(restored).toEqual(expect.arrayContaining(['copied since', 'kept']))
    // Some lay on the damaged pages.
    expect(restored.length).toBeGreaterThan(380)
    expect(restored.length).toBeLessThan(402)
    expect(setAside()).toHaveLength(1)
    expect(await runBackgroundIntegrityCheck(path, () => expect.unreachable())).toBe(true)
  })

  it('saves the clips that can still be read where there is no backup', async () => {
    await libraryWithBackups(0)
    overwrite(path, statSync(path).size - 3 * 4096, 2 * 4096)
    const onCorruption = vi.fn()
    expect(await runBackgroundIntegrityCheck(path, onCorruption)).toBe(false)
    expect(onCorruption).toHaveBeenCalledExactlyOnceWith({ restoredFrom: path })
    expect(titles().length).toBeGreaterThan(380)
    expect(place.open().search({ query: 'copied since' })).toMatchObject([{ copyCount: 1, content: 'copied since' }])
    expect(setAside()).toHaveLength(1)
  })

  it('rebuilds a damaged full-text index instead of going back to a backup', async () => {
    const library = place.open()
    library.upsertItem(textClip('kept'))
    library['store'].db.unsafeMode(true)
    library['store'].db.exec("UPDATE clipboard_items_fts_data SET block = x'00000000ffffffffffffffff' WHERE id = 10")
    expect(() => library.upsertItem(textClip('refused'))).toThrow()
    expect(await runBackgroundIntegrityCheck(path, () => expect.unreachable())).toBe(true)
    library.upsertItem(textClip('kept as well'))
    library.close()
    expect(place.open().search({ query: 'kept' })).toHaveLength(2)
  })
})

describe('damage to the full-text index alone', () => {
  it.each(['data', 'idx', 'docsize', 'config'])('costs no clip: a page of its %s', async (part) => {
    await libraryWithBackups()
    const file = new Database(path)
    const pages = file
      .prepare(`SELECT pageno FROM dbstat WHERE name = 'clipboard_items_fts_${part}' AND pagetype = 'leaf'`)
      .pluck()
      .all() as number[]
    file.close()
    overwrite(path, (pages[Math.floor(pages.length / 2)]! - 1) * 4096, 4096)
    const onCorruption = vi.fn()
    expect(await runBackgroundIntegrityCheck(path, onCorruption)).toBe(false)
    expect(onCorruption).toHaveBeenCalledExactlyOnceWith({ isRepaired: true })
    expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
    expect(titles()).toHaveLength(402)
    expect(place.open().search({ query: 'copied since' })).toHaveLength(1)
  })
})

describe('daily backups', () => {
  it('are made once a day; seven are kept', async () => {
    const library = place.open()
    for (let day = 0; day < 9; day++) {
      await runRotatingBackup(library, NOW + day * DAY)
      const [newest] = listBackups()
      utimesSync(newest!, NOW / 1000, NOW / 1000 + day * 86_400)
      await runRotatingBackup(library, NOW + day * DAY + DAY - 3_600_000)
    }
    const names = listBackups().map((file) => file.split('/').at(-1))
    expect(names).toHaveLength(7)
    expect(names[0]).toBe('vellumate-2026-03-09T08-15-30.db')
    expect(readdirSync(join(place.folder, 'backups'))).toHaveLength(7)
  })

  it('go on when a clock that was ahead is put right, and the newest is the last one made', async () => {
    const library = place.open()
    for (const days of [400, 401, 0]) {
      await runRotatingBackup(library, NOW + days * DAY)
      if (days > 0) utimesSync(listBackups()[0]!, NOW / 1000, NOW / 1000 + days * 86_400)
    }
    expect(listBackups().map((file) => file.slice(-11))).toEqual(['08-15-30.db', '08-15-29.db', '08-15-28.db'])
  })

  it('are followed by a library that gives back the space of what was erased', async () => {
    const before = place.open()
    const { id } = before.upsertItem({ ...textClip('long'), content: 'x'.repeat(60_000_000) })
    const kept = before.upsertItem(textClip('kept'))
    before.softDeleteItem(id)
    await before.purgeAllDeletedLocal()
    before.close()
    expect(statSync(path).size).toBeGreaterThan(60_000_000)
    const library = place.open()
    await runRotatingBackup(library, NOW)
    expect(statSync(path).size).toBeLessThan(1_000_000)
    expect(library.search({ query: 'kept' })).toMatchObject([{ id: kept.id }])
  })

  it('hold no indexes, which are there again after a restore', async () => {
    await libraryWithBackups()
    const backup = new Database(listBackups()[0]!, { readonly: true })
    expect(backup.prepare("SELECT name FROM sqlite_schema WHERE name LIKE '%fts%' OR name LIKE 'idx_%'").all()).toEqual(
      [],
    )
    backup.close()
    overwrite(path, 0, 4096)
    await ensureDatabaseHealthy(path)
    expect(place.open().search({ query: 'kep' })).toHaveLength(1)
  })

  it('are thrown away when they do not pass their check', async () => {
    const library = place.open()
    library.backup = async (target: string) => writeFileSync(target, 'torn')
    await runRotatingBackup(library)
    library.backup = () => Promise.reject(new Error('disk full'))
    await runRotatingBackup(library)
    expect(listBackups()).toEqual([])
  })

  it('begin 90 seconds after the start', async () => {
    vi.useFakeTimers()
    const library = place.open()
    library.backup = vi.fn(async () => {})
    const stop = startBackupSchedule(library)
    await vi.advanceTimersByTimeAsync(89_000)
    expect(library.backup).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(2000)
    expect(library.backup).toHaveBeenCalledOnce()
    // This one left no file: the next attempt waits.
    await vi.advanceTimersByTimeAsync(5 * 3_600_000)
    expect(library.backup).toHaveBeenCalledOnce()
    stop()
    expect(vi.getTimerCount()).toBe(0)
    vi.useRealTimers()
  })
})

it('explains an engine that does not load', () => {
  const wrongCpu = new Error('dlopen(better_sqlite3.node): mach-o file, but is an incompatible architecture')
  expect(isNativeModuleLoadError(wrongCpu)).toBe(true)
  expect(isNativeModuleLoadError(new Error('database disk image is malformed'))).toBe(false)
  expect(nativeSqliteLoadUserMessage(wrongCpu)).toMatch(/^The clipboard database module is built for the wrong CPU/)
  expect(nativeSqliteLoadUserMessage(new Error('NODE_MODULE_VERSION 115')).split('\n\n')).toHaveLength(3)
})
