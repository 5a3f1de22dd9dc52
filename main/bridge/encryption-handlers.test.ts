import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import type { MemoryWindow } from '../../platform/memory/memory-windows.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { appFolders } from '../../platform/folders.ts'
import type { SyncEngine } from '../sync/sync-engine.ts'
import { encryptionHandlers } from './encryption-handlers.ts'

emptyDataFolder()

it('saves the key where the user says, for its owner alone, and nothing when they give that up', async () => {
  const desktop = createMemoryDesktop()
  const window = desktop.windows.create('overlay', { bounds: { x: 0, y: 0, width: 9, height: 9 } }) as MemoryWindow
  let key: { key: string; keyId: string } | null = null
  const syncEngine = { encryption: { exportSyncKey: () => key } } as unknown as SyncEngine
  const save = encryptionHandlers({ desktop, syncEngine })['e2ee:saveKey']
  expect(await save(window)).toMatchObject({ ok: false, error: expect.stringContaining('Unlock encryption first') })

  key = { key: 'QUJD', keyId: 'k1' }
  expect(await save(window)).toEqual({ ok: true, saved: false })
  const path = join(appFolders().data, 'key.txt')
  desktop.dialogs.answers.push(path)
  expect(await save(window)).toEqual({ ok: true, saved: true })
  expect(readFileSync(path, 'utf8')).toContain('\nKey: QUJD\nKey ID: k1\n')
  expect(statSync(path).mode & 0o077).toBe(0)
})
