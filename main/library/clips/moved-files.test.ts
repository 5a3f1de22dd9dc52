import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it } from 'vitest'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'

const home = libraryFolder()
afterEach(() => home.remove())

it('finds the copies of files in a library that has moved, and leaves all other paths as they are', () => {
  const library = home.open()
  const own = 'vellumate-assets/1/a/plan.txt'
  mkdirSync(join(home.folder, 'vellumate-assets/1/a'), { recursive: true })
  writeFileSync(join(home.folder, own), '')
  const [before, now, gone] = [`/home/before/Vellumate/${own}`, join(home.folder, own), '/drive/vellumate-assets/gone']
  const localAssets = [{ id: 'a', sourcePath: '/drive/plan.txt', snapshotPath: before }] as never
  const clip = textClip(JSON.stringify([before, gone]), { type: 'file', metadata: { localAssets, paths: [before] } })
  const { content, metadata } = library.getItem(library.upsertItem(clip).id)!
  expect(JSON.parse(content)).toEqual([now, gone])
  expect(metadata).toMatchObject({ paths: [now], localAssets: [{ sourcePath: '/drive/plan.txt', snapshotPath: now }] })
})
