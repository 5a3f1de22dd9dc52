import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { getSettings } from '../../core/settings-store.ts'
import { getPullCursor, setPullCursor } from '../../core/sync-progress.ts'
import { RESTORED_NOTICE } from './maintenance.ts'
import { markDone } from './one-time-tasks.ts'
import { keepHistoryWithoutSettings, openLibrary } from './open-library.ts'

const DAY_MS = 86_400_000

let home: ReturnType<typeof libraryFolder>
afterEach(() => home.remove())

it.each([
  ['damaged', '{"historyRetentionDays": 36500, "the', 1, 0],
  ['missing', null, 1, 0],
  ['there', '{"settingsVersion": 12}', 0, 1],
])('a start whose settings are %s keeps every clip until the user chooses', async (_name, settings, told, erased) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  home = libraryFolder()
  const library = home.open()
  library.upsertItem(textClip('old', { updatedAt: Date.now() - 100 * DAY_MS }))
  if (settings !== null) writeFileSync(join(home.folder, 'settings.json'), settings)
  const { dialogs, calls } = createMemoryDesktop()

  keepHistoryWithoutSettings({ dialogs }, library)
  expect(calls.made.filter(({ name }) => name === 'dialogs.messageBox')).toHaveLength(told)
  const { historyRetentionDays: maxDays } = getSettings()
  expect(await library.enforceRetention({ maxDays, maxCount: 0 })).toHaveLength(erased)
})

const damage = (path: string) => writeFileSync(path, 'not a library any more'.repeat(1000))

it.each([
  ['from where it was, when it is sound', 200, () => {}],
  ['from the beginning, when it was damaged', null, damage],
  [
    'from the beginning, when its backup took its place',
    null,
    (path: string) => {
      mkdirSync(join(home.folder, 'backups'))
      copyFileSync(path, join(home.folder, 'backups/vellumate-2026-01-01T00-00-00.db'))
      damage(path)
    },
  ],
  ['from the beginning, when the last run restored it', null, () => markDone(RESTORED_NOTICE, 'restored')],
])('a library goes on with the account %s', async (_name, cursor, prepare) => {
  for (const method of ['error', 'log'] as const) vi.spyOn(console, method).mockReturnValue()
  home = libraryFolder()
  const before = home.open()
  before.upsertItem(textClip('mine'))
  const { path } = before
  before.close()
  setPullCursor('ann', 200)
  prepare(path)
  const library = await openLibrary(createMemoryDesktop(), path)
  library!.close()
  expect(getPullCursor('ann')).toBe(cursor)
})
