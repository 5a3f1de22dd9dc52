import { expect, it, vi } from 'vitest'
import type { ClearHistoryCloud, LocalClipFlags } from './clear-history.ts'
import { applyClearHistory, planClearHistory, previewClearHistory } from './clear-history.ts'

const local = (id: string, hash: string, kept: Partial<LocalClipFlags> = {}) => ({
  id,
  hash,
  isPinned: false,
  isFavorite: false,
  ...kept,
})
const remote = (id: string, hash: string | null, kept = {}) => ({
  ...local(id, '', kept),
  hash,
  deletedAt: null,
  updatedAt: 1,
})

const libraryOf = (clips: LocalClipFlags[]) => ({
  listLiveClipFlags: async () => clips,
  trashRowsForClear: vi.fn(async (ids: readonly string[]) => [...ids]),
})

const account = (changes: Partial<ClearHistoryCloud> = {}): ClearHistoryCloud => ({
  isActive: () => true,
  listClips: async () => [remote('c1', 'a'), remote('c2', 'b')],
  listNews: async () => [],
  tombstone: async () => ({ failedIds: [] }),
  underWay: () => new Set(),
  deleteLate: () => {},
  queue: vi.fn(),
  unqueue: vi.fn(),
  isRetryable: (error) => String(error).includes('offline'),
  ...changes,
})

it('spares content that is pinned anywhere and counts a clip of both sides once', async () => {
  const plan = await planClearHistory(
    [remote('c1', 'a'), remote('c2', 'b', { isPinned: true }), remote('c3', null)],
    [local('l1', 'a'), local('l2', 'b'), local('l3', 'd')],
  )
  expect(plan).toMatchObject({ cloudIds: ['c1', 'c3'], localIds: ['l1', 'l3'], count: 3, localOnly: false })
})

it('clears this computer alone when nobody is signed in', async () => {
  const library = libraryOf([local('l1', 'a'), local('l2', 'b', { isFavorite: true })])
  const cloud = account({ isActive: () => false })
  const plan = await previewClearHistory(library, cloud)
  expect(plan).toMatchObject({ localIds: ['l1'], localOnly: true })
  expect(await applyClearHistory(plan, library, cloud)).toEqual({ ok: true, moved: 1, scope: 'this-device' })
  expect(cloud.queue).not.toHaveBeenCalled()
})

it('keeps what the account refuses, waits while offline, and moves nothing after any other failure', async () => {
  const library = libraryOf([local('l1', 'a'), local('l2', 'b')])
  const plan = await previewClearHistory(library, account())

  const refused = await applyClearHistory(plan, library, account({ tombstone: async () => ({ failedIds: ['c2'] }) }))
  expect(refused).toEqual({ ok: true, moved: 1, scope: 'all-devices', failed: 1 })
  expect(library.trashRowsForClear).toHaveBeenLastCalledWith(['l1'], expect.any(Number))

  const offline = account({ tombstone: () => Promise.reject(new Error('offline')) })
  expect(await applyClearHistory(plan, library, offline)).toMatchObject({ ok: true, moved: 2, scope: 'pending' })
  expect(offline.unqueue).not.toHaveBeenCalled()

  library.trashRowsForClear.mockClear()
  const broken = account({ tombstone: () => Promise.reject(new Error('denied')) })
  expect(await applyClearHistory(plan, library, broken)).toMatchObject({ ok: false, error: 'denied' })
  expect(library.trashRowsForClear).not.toHaveBeenCalled()
  expect(broken.unqueue).toHaveBeenCalled()
})
