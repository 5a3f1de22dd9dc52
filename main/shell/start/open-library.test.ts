import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { getSettings } from '../../core/settings-store.ts'
import { keepHistoryWithoutSettings } from './open-library.ts'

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
