import { tmpdir } from 'node:os'
import { expect, it } from 'vitest'
import { withRoom } from './disk-room.ts'
import { freeBytes } from './whole-files.ts'

it('begins no copy that the disk has no room for, the copies under way included', async () => {
  const folder = tmpdir()
  const most = freeBytes(folder) * 0.6
  const copy = (bytes: number) => withRoom(folder, bytes, async () => 'copied')
  await expect(copy(most * 2)).rejects.toThrow(expect.objectContaining({ code: 'ENOSPC' }))
  await withRoom(folder, most, async (tellWritten) => {
    await expect(copy(most)).rejects.toThrow('no room')
    expect(await copy(0)).toBe('copied')
    // What is written no longer counts as free anyway.
    tellWritten(most)
    expect(await copy(most)).toBe('copied')
  })
  expect(await copy(most)).toBe('copied')
})
