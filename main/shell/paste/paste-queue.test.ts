import { expect, it, vi } from 'vitest'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { createPasteQueue } from './paste-queue.ts'

emptyDataFolder()

it('pastes in order, counts, and takes the last one back', async () => {
  const queue = createPasteQueue({ pasteItemById: async () => true })
  queue.addToPasteQueue(['b'])
  queue.addToPasteQueue(['a', 'b', 'c'])
  expect(queue.getPasteQueueState()).toEqual({ ids: ['b', 'a', 'c'], position: 1, total: 3, canUndo: false })
  expect(await queue.performPasteQueueNext()).toEqual({ ids: ['a', 'c'], position: 2, total: 3, canUndo: true })
  expect(queue.performPasteQueueUndo()).toEqual({ ids: ['b', 'a', 'c'], position: 1, total: 3, canUndo: false })
  queue.removeFromPasteQueue('a')
  expect(queue.getPasteQueueState()).toMatchObject({ ids: ['b', 'c'], total: 2 })
})

it('keeps count when the key is pressed faster than clips are pasted', async () => {
  const pasted: string[] = []
  const queue = createPasteQueue({
    pasteItemById: async (id) => {
      await new Promise(setImmediate)
      return Boolean(pasted.push(id))
    },
  })
  queue.addToPasteQueue(['a', 'b', 'c'])
  await Promise.all([1, 2, 3].map(() => queue.performPasteQueueNext()))
  expect(pasted).toEqual(['a', 'b', 'c'])
  expect(queue.performPasteQueueUndo()).toEqual({ ids: ['c'], position: 1, total: 1, canUndo: false })
})

it('counts a new series from its first clip, and another program start goes on with it', async () => {
  const queue = createPasteQueue({ pasteItemById: async () => true })
  queue.addToPasteQueue(['a'])
  expect(await queue.performPasteQueueNext()).toEqual({ ids: [], position: 0, total: 0, canUndo: true })
  queue.addToPasteQueue(['b', 'c'])
  const nextRun = createPasteQueue({ pasteItemById: async () => true })
  expect(nextRun.getPasteQueueState()).toEqual({ ids: ['b', 'c'], position: 1, total: 2, canUndo: false })
})

it('puts a clip that could not be pasted in front of what was added meanwhile', async () => {
  const pasteItemById = vi.fn(async () => {
    queue.addToPasteQueue(['new'])
    return false
  })
  const queue = createPasteQueue({ pasteItemById })
  queue.addToPasteQueue(['gone'])
  expect(await queue.performPasteQueueNext()).toMatchObject({ ids: ['gone', 'new'], position: 1, canUndo: false })
})

it('goes on with the next clip when one of the queue was deleted, or erased, and keeps one that is yet to come', async () => {
  const deleted = new Set<string>()
  const away = new Set(['shared'])
  const pasted: string[] = []
  const queue = createPasteQueue({
    pasteItemById: async (id) => Boolean(pasted.push(id)),
    isDeleted: (id) => deleted.has(id),
    isThere: (id) => !away.has(id),
  })
  queue.addToPasteQueue(['a', 'b', 'erased', 'c', 'shared'])
  deleted.add('a')
  expect(queue.getPasteQueueState()).toMatchObject({ ids: ['b', 'erased', 'c', 'shared'], position: 1, total: 4 })
  deleted.add('b')
  away.add('erased')
  expect(await queue.performPasteQueueNext()).toMatchObject({ ids: ['shared'], canUndo: true })
  expect(pasted).toEqual(['c'])
})
