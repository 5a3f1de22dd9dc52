import { spawnSync } from 'node:child_process'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import Database from 'better-sqlite3'
import type { SearchFilters } from '../packages/shared/search-filters.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { applyClearHistory, previewClearHistory, type ClearHistoryCloud } from '../main/sync/deletion/clear-history.ts'
import { CLIP_MINUTES, fillLibrary, writtenClips } from './written-library.ts'
import type { Figure } from './figure.ts'

const SIZES = [10_000, 100_000]

function median(runs: number, work: (run: number) => unknown, before = () => {}): number {
  const times = Array.from({ length: runs }, (_, run) => {
    before()
    const start = performance.now()
    work(run)
    return performance.now() - start
  })
  return times.toSorted((a, b) => a - b)[Math.floor(runs / 2)]!
}

/** How long a change of many clips takes, and how long it holds up everything else at most. */
async function inBackground(name: string, work: () => Promise<unknown>): Promise<Figure[]> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const start = performance.now()
  await work()
  const seconds = (performance.now() - start) / 1000
  await wait(5)
  delay.disable()
  return [
    { name, value: seconds, unit: 's' },
    { name: '  99 of 100 waits beside it', value: delay.percentile(99) / 1e6, unit: 'ms', aim: 10 },
    { name: '  the longest', value: delay.max / 1e6, unit: 'ms' },
  ]
}

/** An opened library first has a look at all of its clips. */
async function untilIdle(): Promise<void> {
  for (let used = Infinity; used > 20_000;) {
    const before = process.cpuUsage()
    await wait(500)
    used = process.cpuUsage(before).user
  }
}

async function measureBulkChanges(folder: string, count: number) {
  const copy = `${folder}-copy`
  cpSync(folder, copy, { recursive: true })
  let library = new ClipboardDatabase()
  await untilIdle()
  const offline = { isActive: () => false } as ClearHistoryCloud
  const clear = async () => applyClearHistory(await previewClearHistory(library, offline), library, offline)
  const rows = [
    ...(await inBackground('asking before Clear history', () => previewClearHistory(library, offline))),
    ...(await inBackground('Clear history', clear)),
    ...(await inBackground('opening Recently Deleted', async () => library.listRecentlyDeletedLocal(300))),
    ...(await inBackground('restoring all of it', library.restoreAllTrashedLocal)),
  ]
  await clear()
  rows.push(...(await inBackground('emptying it', library.purgeAllDeletedLocal)))
  library.close()

  process.env.XDG_CONFIG_HOME = copy
  try {
    library = new ClipboardDatabase()
    await untilIdle()
    const quarter = { maxDays: Math.round((count * CLIP_MINUTES) / 60 / 24 / 4), maxCount: 0 }
    rows.push(...(await inBackground('retention erases three quarters', () => library.enforceRetention(quarter))))
    library.close()
  } finally {
    rmSync(copy, { recursive: true, force: true })
  }
  return rows
}

function measure(count: number) {
  const rows: Figure[] = []
  const clipCount = count.toLocaleString('en')
  /** `bare` is the least that the engine could do to answer the same. */
  const add = (name: string, time: number, aim: number, bare?: number) =>
    rows.push({
      name: `${clipCount} clips: ${name}`,
      value: time,
      unit: 'ms',
      aim,
      ...(bare !== undefined && { note: `barest SQL: ${bare.toFixed(2)} ms` }),
    })

  let library = new ClipboardDatabase()
  library.close()
  const opening = median(5, () => {
    library.close()
    library = new ClipboardDatabase()
  })
  add('opening', opening, 300)
  const engine = new Database(library.path)
  // The program puts the parts of its index together when the writing pauses, for which nothing here leaves it time.
  engine.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts) VALUES ('optimize')")
  const bare = (sql: string, ...values: (string | number)[]) => {
    const statement = engine.prepare(sql)
    return median(50, () => statement.all(...values))
  }
  /** Cards stay open until the next write: each time is to be the first. */
  const firstTime = (work: () => unknown) =>
    median(50, work, () => engine.exec("UPDATE collections SET created_at = created_at + 1 WHERE id = 'all'"))
  const search = (filters: Partial<SearchFilters>, offset = 0) =>
    firstTime(() => library.search({ query: '', ...filters }, 50, offset))

  const page = 'SELECT rowid FROM clipboard_items WHERE deleted_at IS NULL ORDER BY updated_at DESC LIMIT 50 OFFSET ?'
  add('first page of the shelf', search({}), 5, bare(page, 0))
  add('page 100', search({}, 4950), 16, bare(page, 4950))
  const match = `SELECT rowid FROM clipboard_items_fts WHERE clipboard_items_fts MATCH ? ORDER BY rowid DESC LIMIT 50`
  const searches = { 'one letter': 'r', 'one word': 'report', 'three words': 'report mari con' }
  for (const [name, query] of Object.entries(searches)) {
    const expression = query.replaceAll(/\w+/g, '"$&"*')
    add(`search for ${name}`, search({ query }), 16, bare(match, expression))
  }
  const smart = firstTime(() => library.smartSearch({ query: 'report from slack last week' }, 50))
  add('smart search with a time phrase', smart, 16)
  const groups = (column: string) => bare(`SELECT ${column}, sum(count) FROM clip_counts GROUP BY 1`)
  add('facets: devices', median(50, library.getDeviceFacets), 5, groups('device_id'))
  add('facets: applications', median(50, library.getSourceAppFacets), 5, groups('source_app'))
  add('facets: websites', median(50, library.getWebsiteFacets), 5)
  add('collections with their counts', median(50, library.getCollections), 5)

  const fresh = [...writtenClips(300, Date.now())]
  const insert = `INSERT INTO clipboard_items (id, type, content, created_at, updated_at, hash) VALUES (?, 'text', 'x', 1, 1, 'h')`
  const statement = engine.prepare(insert)
  const bareInsert = median(200, (run) => statement.run(`bare${run}`))
  engine.exec("DELETE FROM clipboard_items WHERE id LIKE 'bare%'")
  const copy = (run: number) => library.upsertItem({ ...fresh[run], content: `${fresh[run]!.content} new` })
  add('storing a new clip', median(300, copy), 2, bareInsert)
  add('copying an old clip again', median(300, copy), 2)
  rows.push({
    name: `${clipCount} clips: memory of the process`,
    value: process.memoryUsage.rss() / 2 ** 20,
    unit: 'MB',
  })
  engine.close()
  library.close()
  return rows
}

export default async function measureLibrary() {
  const rows: Figure[] = []
  for (const count of SIZES) {
    const folder = mkdtempSync(join(tmpdir(), 'vellumate-bench-'))
    process.env.XDG_CONFIG_HOME = folder
    try {
      // In a process of its own, so that this one's memory is that of a program that only opened the library.
      spawnSync(process.execPath, [fileURLToPath(import.meta.url), 'build', String(count)], { stdio: 'inherit' })
      rows.push(...measure(count))
      for (const row of await measureBulkChanges(folder, count))
        rows.push({ ...row, name: `${count.toLocaleString('en')} clips: ${row.name}` })
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  }
  return rows
}

if (process.argv[2] === 'build' && process.argv[1] === fileURLToPath(import.meta.url))
  fillLibrary(Number(process.argv[3]))
