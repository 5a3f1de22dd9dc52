import { afterEach, expect, it, vi } from 'vitest'
import type * as FileSystem from 'node:fs/promises'
import { parseUriList } from './copied-files.ts'

vi.mock('node:fs/promises', async (load) => {
  const disk = await load<typeof FileSystem>()
  const access = (path: Buffer) => (path.includes('/asleep/') ? new Promise(() => {}) : disk.access(path))
  return { ...disk, access }
})
afterEach(() => void vi.useRealTimers())

it('takes copied files for gone only when their drive says so', async () => {
  const listFrom = (folder: string) => parseUriList(Buffer.from(`file:///${folder}/film.mp4`))
  vi.useFakeTimers()
  expect(await listFrom('gone')).toEqual([])
  const listed = listFrom('asleep')
  await vi.advanceTimersByTimeAsync(5000)
  expect(await listed).toEqual(['/asleep/film.mp4'])
})
