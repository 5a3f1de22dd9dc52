import { once } from 'node:events'
import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { waitForLog } from './write-log.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

/** What the engine says of its log, in pages. */
const log = () => (library['store'].db.pragma('wal_checkpoint(NOOP)') as { log: number; checkpointed: number }[])[0]!

test('what was written moves from the log into the file while the library goes on', async () => {
  library.upsertItem({ ...textClip('Long'), content: 'x'.repeat(30_000_000) })
  const moved = waitForLog(library['store'])
  const { id } = library.upsertItem(textClip('stored meanwhile'))
  await moved
  expect(log().log - log().checkpointed).toBeLessThan(1000)
  expect(library.getItem(id)?.content).toBe('stored meanwhile')
})

test('adding to a clip of megabytes, deleting and restoring it leaves its text where it lies', () => {
  const content = 'Some text. '.repeat(100_000)
  const { id } = library.upsertItem({ ...textClip('Long'), content })
  const before = log().log
  library.enrichSource(id, 'Mail', { sourceUrl: 'https://example.com', pageTitle: 'Größe' })
  library.mergeItemMetadata(id, { caption: 'A text' })
  library.softDeleteItem(id)
  library.restoreDeletedItemLocal(id)
  library.upsertItem({ ...textClip('Long'), content })
  expect(log().log - before).toBeLessThan(60)
  const metadata = { sourceUrl: 'https://example.com', pageTitle: 'Größe', caption: 'A text' }
  library.close()
  library = folder.open()
  expect(library.getItem(id)).toMatchObject({ content, sourceApp: 'Mail', copyCount: 2, metadata })
  expect(library.search({ query: 'größe' })).toMatchObject([{ id }])
})

test('a copy that comes while the log is tended waits for it', async () => {
  const engine = createRequire(import.meta.url).resolve('better-sqlite3')
  const script = `
    const { parentPort, workerData } = require('node:worker_threads')
    const db = new (require(workerData.engine))(workerData.path)
    db.exec('BEGIN IMMEDIATE')
    parentPort.postMessage('locked')
    setTimeout(() => db.close(), 200)`
  const thread = new Worker(script, { eval: true, workerData: { engine, path: library['store'].db.name } })
  await once(thread, 'message')
  expect(library.upsertItem(textClip('waits')).copyCount).toBe(1)
  await once(thread, 'exit')
})
