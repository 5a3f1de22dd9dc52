import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { ensureDatabaseHealthy } from './database-health.ts'
import { setAside, successorOf, waitingFiles } from './replace-library.ts'

let home: ReturnType<typeof libraryFolder>
let path: string
beforeEach(() => {
  home = libraryFolder()
  path = join(home.folder, 'vellumate.db')
})
afterEach(() => home.remove())

/** A closed library, and beside it one that is to take its place, with a picture. */
function prepare(): void {
  for (const [name, target] of [
    ['backup', successorOf(path)],
    ['old', path],
  ] as const) {
    const library = home.open()
    library.upsertItem(textClip(name))
    library.close()
    if (target !== path) renameSync(path, target)
  }
  mkdirSync(join(waitingFiles(), 'vellumate-images'), { recursive: true })
  writeFileSync(join(waitingFiles(), 'vellumate-images/a.png'), 'picture')
  writeFileSync(`${path}.next.part`, 'begun')
}

it.each<[string, () => void, string]>([
  ['before the library was moved', () => writeFileSync(`${path}.next-journal`, 'begun'), 'old'],
  [
    'after the library was moved, but not its log',
    () => {
      setAside(path, 'replaced')
      writeFileSync(`${path}-wal`, 'of the old library')
    },
    'backup',
  ],
  [
    'before all pictures were in place',
    () => {
      setAside(path, 'replaced')
      renameSync(successorOf(path), path)
    },
    'backup',
  ],
])('a start finds a whole library when the last one ended %s', async (_moment, end, title) => {
  prepare()
  end()
  expect(await ensureDatabaseHealthy(path)).toEqual({ ok: true })
  const library = home.open()
  expect(library.getAllItems().map((clip) => clip.title)).toEqual([title])
  const picture = join(home.folder, 'vellumate-images/a.png')
  expect(existsSync(picture) && readFileSync(picture, 'utf8')).toBe(title === 'backup' && 'picture')
  expect(readdirSync(home.folder).filter((name) => /next|restored|part/.test(name))).toEqual([])
})
