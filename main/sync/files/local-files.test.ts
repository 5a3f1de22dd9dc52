import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import * as disk from '../../capture/files/paths-on-disk.ts'
import { localFiles } from './local-files.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-local-'))
afterAll(() => rmSync(folder, { recursive: true }))

it('pastes the copy of a file while its drive is silent, and stands for that copy only once the file is gone', async () => {
  const [source, snapshotPath] = ['/drive/plan.txt', join(folder, 'plan.txt')]
  writeFileSync(snapshotPath, '')
  const localAssets = [{ id: 'a', kind: 'file', sourcePath: source, snapshotPath }]
  const clip = { id: '1', content: JSON.stringify([source]), metadata: { localAssets } } as unknown as ClipboardItem
  const library = { setItemContent: vi.fn(), mergeItemMetadata: vi.fn() }
  const find = (hasAnswered: boolean) => {
    vi.spyOn(disk, 'lookForFiles').mockResolvedValue({ there: [], hasAnswered })
    return localFiles(clip, { library } as never)
  }
  expect(await find(false)).toEqual([snapshotPath])
  expect(library.setItemContent).not.toHaveBeenCalled()
  expect(await find(true)).toEqual([snapshotPath])
  expect(library.setItemContent).toHaveBeenCalledWith('1', JSON.stringify([snapshotPath]))
})
