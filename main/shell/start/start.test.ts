import { expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { freePort } from '../../../test/free-port.ts'
import { until } from '../../../test/until.ts'
import { updateSettings } from '../../core/settings-store.ts'
import { startBackupSchedule } from '../../library/upkeep/backups.ts'
import type * as accountless from '../../sync/accountless-sync.ts'
import { launch } from './start.ts'

const account = vi.hoisted(() => ({ restoreAccount: vi.fn(async () => {}), connectivityRestored: vi.fn() }))
vi.mock('../../library/upkeep/backups.ts', { spy: true })
vi.mock('../../sync/accountless-sync.ts', async (original) => {
  const { createAccountlessSync } = await original<typeof accountless>()
  return { createAccountlessSync: (deps: never) => ({ ...createAccountlessSync(deps), ...account }) }
})

emptyDataFolder()

it('brings everything up that nobody would miss at once', async () => {
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(await freePort()))
  updateSettings({ hasOnboarded: true, maxItemBytes: 20 })
  const desktop = createMemoryDesktop()
  const processEvents = vi.spyOn(process, 'on').mockReturnThis()
  await launch(desktop, [])
  processEvents.mockRestore()
  const library = vi.mocked(startBackupSchedule).mock.lastCall![0]
  const finishChanges = vi.spyOn(library, 'finishChanges')

  // The rules of the user hold from the first copy on.
  desktop.clipboard.copy({ text: 'longer than the user wants' })
  await new Promise((resolve) => setTimeout(resolve, 300))
  desktop.clipboard.copy({ text: 'short' })
  const kept = () => library.getAllItems().map(({ content }) => content)
  await until(() => expect(kept()).toContain('short'))
  expect(kept()).toEqual(['short'])

  expect(account.restoreAccount).toHaveBeenCalledOnce()
  desktop.screen.emit('resume')
  await until(() => expect(account.connectivityRestored).toHaveBeenCalled())
  await until(() => expect(finishChanges).toHaveBeenCalledOnce())
  desktop.app.quit()
})
