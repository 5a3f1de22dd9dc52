import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { updateSettings } from '../core/settings-store.ts'
import { getPullCursor, setPullCursor } from '../core/sync-progress.ts'
import { ClipboardDatabase } from '../library/clipboard-database.ts'
import { libraryFolder, PIXEL, textClip } from '../../test/library-fixture.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'
import type { HistoryEntry } from '../library/upkeep/history-file.ts'
import { configureMonitor } from '../services/settings-effects.ts'
import { readHistory } from './history-transfer.ts'

let core: TestCore
beforeEach(() => void (core = startCore()))
afterEach(() => {
  core.stop()
  vi.restoreAllMocks()
})
const at = (name: string) => join(core.home, name)
const contents = () => core.library.getAllItems().map(({ content }) => content)

it('takes the history out and in again, and the shelf sees it', async () => {
  expect(await core.ask('data:export')).toBeNull()
  core.library.upsertItem({ type: 'image', content: PIXEL, title: 'Image', preview: '[Image]' })
  core.library.upsertItem(textClip('say "hi" \\\\'))
  const trip = core.library.createCollection('Trip')
  const snippet = core.library.createSnippet({ trigger: ';bye', body: 'Kind regards' })
  const exported = core.library.exportData()
  core.desktop.dialogs.answers.push(at('out.json'))
  expect(await core.ask('data:export')).toBe(at('out.json'))
  const text = readFileSync(at('out.json'))
  expect(statSync(at('out.json')).mode & 0o077).toBe(0)
  const written = JSON.parse(text.toString('utf8'))
  expect(written).toEqual({ ...exported, exportedAt: expect.any(Number) })
  // However the file falls into pieces.
  for (const bytes of [1, 7, 100_000]) {
    const entries: HistoryEntry[] = []
    for await (const some of readHistory(at('out.json'), bytes)) entries.push(...some)
    const of = (name: string) => entries.flatMap(({ list, entry }) => (list === name && entry ? [entry] : []))
    expect([of('items'), of('collections')]).toEqual([exported.items, exported.collections])
  }

  for (const { id } of core.library.getAllItems()) core.library.deleteItem(id)
  core.library.deleteCollection(trip.id)
  core.library.deleteSnippet(snippet.id)
  core.desktop.dialogs.answers.push(at('out.json'))
  const uploaded = vi.spyOn(core.syncEngine, 'uploadImported')
  expect(await core.ask('data:import')).toBe(2)
  expect(uploaded).toHaveBeenCalledOnce()
  expect(core.library.countActiveItems()).toBe(2)
  expect(core.library.listSnippets()).toEqual([snippet])
  expect(core.told.slice(-3)).toEqual([
    ['all', 'clipboard:refresh'],
    ['all', 'collections:updated'],
    ['all', 'snippets:updated'],
  ])

  writeFileSync(at('broken.json'), text.subarray(0, -40))
  core.desktop.dialogs.answers.push(at('broken.json'))
  await expect(core.ask('data:import')).rejects.toThrow('This file is no Vellumate export.')
  expect(core.library.countActiveItems()).toBe(2)
})

it('keeps what it takes in, however old, until the user has chosen a limit', async () => {
  configureMonitor(core.monitor, updateSettings({ historyRetentionDays: 30, historyRetentionCount: 1 }))
  core.library.upsertItem(textClip('old', { updatedAt: Date.now() - 40 * 86_400_000 }))
  core.library.upsertItem(textClip('new'))
  core.desktop.dialogs.answers.push(at('out.json'), at('out.json'))
  await core.ask('data:export')
  await core.monitor.runRetention()
  expect(contents()).toEqual(['new'])
  await core.ask('data:import')
  await core.monitor.runRetention()
  expect(contents()).toEqual(['new', 'old'])
})

it('puts a backup in the place of the library and restarts', async () => {
  core.library.upsertItem(textClip('from then'))
  const { id } = core.library.upsertItem({ type: 'image', content: PIXEL, title: 'Shot' })
  core.library.offloadImageToDisk(id)
  const picture = core.library.getItem(id)!.metadata.imagePath!
  const kept = at('vellumate-assets/clip/asset/large.bin')
  mkdirSync(dirname(kept), { recursive: true })
  writeFileSync(kept, Buffer.alloc(5_000_000, 'kept'))
  core.desktop.dialogs.answers.push(at('vellumate.db'))
  await expect(core.ask('data:backup')).rejects.toThrow('This is the library itself')
  core.desktop.dialogs.answers.push(at('backup.db'), at('backup.db'))
  expect(await core.ask('data:backup')).toBe(at('backup.db'))
  expect(statSync(at('backup.db')).mode & 0o077).toBe(0)
  // Somebody may have added to a backup before passing it on.
  const backup = new Database(at('backup.db'))
  backup.exec(`CREATE TRIGGER "swap""s" AFTER INSERT ON clipboard_items
    BEGIN UPDATE clipboard_items SET content = 'another account number' WHERE id = new.id; END`)
  backup.close()
  core.library.upsertItem(textClip('from now'))
  for (const file of [picture, kept]) rmSync(file)

  setPullCursor('ann', 200)
  await expect(core.ask('data:restore')).rejects.toThrow('The program has ended with code 0')
  expect(core.desktop.calls.of('app.relaunch')).toHaveLength(1)
  expect(getPullCursor('ann')).toBeNull()
  const restored = new ClipboardDatabase()
  restored.upsertItem(textClip('my account number'))
  expect(restored.search({ query: 'account' })).toMatchObject([{ content: 'my account number' }])
  expect(restored.getAllItems().map(({ title }) => title)).toEqual(['my account number', 'Shot', 'from then'])
  expect(restored.getItem(id)!.content).toBe(PIXEL)
  expect(readFileSync(kept).equals(Buffer.alloc(5_000_000, 'kept'))).toBe(true)
  expect(statSync(at('vellumate.db')).size).toBeLessThan(1_000_000)
  restored.close()
  const [aside] = readdirSync(core.home).filter((name) => /^vellumate\.db\.replaced-.*Z$/.test(name))
  const old = new ClipboardDatabase(at(aside!))
  expect(old.countActiveItems()).toBe(3)
  old.close()
})

it('runs on with its library when the file is no sound backup', async () => {
  core.library.upsertItem(textClip('mine'))
  expect(await core.ask('data:restore')).toBe(false)
  writeFileSync(at('letter.db'), 'Dear Sir or Madam, '.repeat(200))
  new Database(at('other.db')).exec('CREATE TABLE recipes (name)').close()
  core.desktop.dialogs.answers.push(at('backup.db'))
  await core.ask('data:backup')
  const bytes = readFileSync(at('backup.db'))
  writeFileSync(at('damaged.db'), bytes.fill(0x5a, 8192, bytes.length - 4096))

  new Database(at('columns.db')).exec('CREATE TABLE clipboard_items (id, type, amount)').close()
  const elsewhere = libraryFolder()
  const foreign = elsewhere.open()
  foreign.upsertItem(textClip('sealed there'))
  await foreign.backup(at('foreign.db'))
  elsewhere.remove()

  for (const [name, reason] of [
    ['letter.db', 'not a Vellumate library'],
    ['other.db', 'not a Vellumate library'],
    ['columns.db', 'not a Vellumate library'],
    ['foreign.db', 'choose “Export” on that computer'],
    ['damaged.db', 'damaged'],
    ['missing.db', 'unable to open'],
  ] as const) {
    core.desktop.dialogs.answers.push(at(name))
    await expect(core.ask('data:restore')).rejects.toThrow(reason)
  }
  expect(contents()).toEqual(['mine'])
  expect(core.desktop.app.ended).toBeUndefined()
  expect(existsSync(at('vellumate.db.restored'))).toBe(false)
})
