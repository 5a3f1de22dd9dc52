import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { appFolders, folderPath } from './folders.ts'

const config = mkdtempSync(join(tmpdir(), 'vellumate-folders-'))
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(config, { recursive: true, force: true })
})

it.runIf(process.platform === 'linux')('follows the environment and the names of the user’s folders', () => {
  vi.stubEnv('XDG_CONFIG_HOME', config)
  mkdirSync(config, { recursive: true })
  writeFileSync(join(config, 'user-dirs.dirs'), '# comment\nXDG_DOWNLOAD_DIR="$HOME/T\u00e9l\u00e9chargements"\n')
  expect(appFolders()).toMatchObject({
    data: join(config, 'Vellumate'),
    downloads: join(homedir(), 'T\u00e9l\u00e9chargements'),
    documents: join(homedir(), 'Documents'),
  })
  expect(folderPath('userData')).toBe(join(config, 'Vellumate'))
  expect(() => folderPath('constructor')).toThrow('no folder named')

  vi.stubEnv('XDG_CONFIG_HOME', 'relative/folder')
  expect(appFolders().data).toBe(join(homedir(), '.config', 'Vellumate'))
})
