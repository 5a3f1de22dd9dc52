import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'
import { appFolders } from '../platform/folders.ts'
import { removeFolder } from './remove-folder.ts'

/** Gives each test of a file an empty data folder; the answer tells where it is. */
export function emptyDataFolder(): () => string {
  let home = ''
  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'vellumate-data-'))
    vi.stubEnv('HOME', home)
    vi.stubEnv('APPDATA', home)
    vi.stubEnv('XDG_CONFIG_HOME', home)
  })
  afterEach(() => {
    vi.unstubAllEnvs()
    removeFolder(home)
  })
  return () => appFolders().data
}
