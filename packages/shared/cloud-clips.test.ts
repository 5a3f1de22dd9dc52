import { expect, test } from 'vitest'
import type { ItemMetadata } from './clip.ts'
import {
  filterPeopleShareCollections,
  filterSharedClips,
  ghostClipboardItemFromMembership,
  ghostCloudRowFromMembership,
  isPeopleShareEnabled,
  membershipToCollection,
  recentPeopleForPicker,
  shareCallableErrorMessage,
  sharedClipToClipboardItem,
  type SharedClip,
} from './cloud-clips.ts'
import {
  applyMembershipTransferProgress,
  cloudFileTransferProgress,
  formatTransferBytePair,
  membershipDisplayFields,
} from './cloud-transfers.ts'

const shared: SharedClip = {
  id: 's1',
  type: 'text',
  content: 'Meet at noon',
  preview: 'Meet at noon',
  title: 'Lunch',
  hash: '',
  sharedByUid: 'u',
  sharedByEmail: 'Bob@example.com',
  sharedAt: 9,
  collectionId: null,
}

test('a shared clip shows as a clip of the inbox or of its collection', () => {
  expect(sharedClipToClipboardItem(shared)).toMatchObject({
    hash: 's1',
    sourceApp: 'Bob@example.com',
    collectionIds: ['shared-with-me'],
    metadata: { shared: true, sharedByUid: 'u', sharedByEmail: 'Bob@example.com' },
    updatedAt: 9,
  })
  const inAlbum = sharedClipToClipboardItem({ ...shared, hash: 'h', sharedByEmail: '', collectionId: 'sc-1' })
  expect(inAlbum).toMatchObject({ hash: 'h', sourceApp: 'Shared', collectionIds: ['sc-1'] })
  expect(filterSharedClips([shared], ' BOB@ ')).toEqual([shared])
  expect(filterSharedClips([shared], 'dinner')).toEqual([])
})

test('shared collections are listed only where sharing with people is on', () => {
  const membership = { collectionId: 'sc-1', name: 'Trip', role: 'owner', ownerUid: 'u', joinedAt: 3, memberCount: 2 }
  const album = membershipToCollection(membership as Parameters<typeof membershipToCollection>[0], 4)
  expect(album).toMatchObject({ id: 'sc-1', kind: 'shared', sortOrder: 3, itemCount: 4, shareRole: 'owner' })
  const own = { id: 'c1', kind: 'manual' as const }
  expect(filterPeopleShareCollections([album, own, { id: 'shared-with-me', kind: 'system' }])).toEqual([own])
  expect([isPeopleShareEnabled(true), isPeopleShareEnabled(false)]).toEqual([true, false])
})

test.each([
  [{ type: 'image' as const }, { type: 'image', title: 'Incoming clip', preview: 'Coming from another device' }],
  [
    { type: 'video' as never, deviceName: ' Mac ' },
    { type: 'file', title: 'Incoming file', preview: 'Coming from Mac' },
  ],
  [
    { title: ' Plan ', preview: 'p', sizeBytes: 5 },
    { title: 'Plan', preview: 'p', metadata: { totalSize: 5 } },
  ],
])('a clip on its way with %j shows as %j', (fields, expected) => {
  const ghost = ghostClipboardItemFromMembership({ collectionId: 'c', hash: 'h', sortOrder: 0, ...fields }, 7)
  expect(ghost).toMatchObject({ id: 'ghost:c:h', collectionIds: ['c'], createdAt: 7, ...expected })
})

test('a clip on its way says which device has it and how much has come', () => {
  const membership = {
    collectionId: 'c',
    hash: 'h',
    sortOrder: 0,
    deviceId: 'd',
    transferLoaded: 30,
    transferTotal: 100,
  }
  const row = ghostCloudRowFromMembership(membership, 7)
  expect(row).toMatchObject({ deviceId: 'd', deviceName: 'another device' })
  expect(cloudFileTransferProgress(row.metadata)).toEqual({ percent: 30, loaded: 30, total: 100 })
})

const uploading = (loaded: number, total?: number) => ({ state: 'uploading' as const, loaded, total, updatedAt: 0 })

test.each<[ItemMetadata, ReturnType<typeof cloudFileTransferProgress>]>([
  [{ totalSize: 1000 }, null],
  [
    { transferPending: true, transferLoaded: 0, totalSize: 1000 },
    { percent: null, loaded: 0, total: 1000 },
  ],
  [
    { transferPending: true, transferLoaded: 5, fileInfos: [{ size: 400 }, { size: 600 }] },
    { percent: 1, loaded: 5, total: 1000 },
  ],
  [{ fileTransfers: [uploading(1, 10), uploading(9)] }, { percent: 90, loaded: 9, total: 10 }],
  [{ fileTransfers: [uploading(20, 10)] }, { percent: 100, loaded: 20, total: 10 }],
  [{ fileTransfers: 'damaged' as never }, null],
])('the transfer of %j has come to %j', (metadata, expected) => {
  expect(cloudFileTransferProgress(metadata)).toEqual(expected)
})

test('progress from the source device never goes back and never revives an ended transfer', () => {
  const membership = { collectionId: 'c', hash: 'h', sortOrder: 0, transferLoaded: 30, transferTotal: 100 }
  const apply = (metadata: ItemMetadata) => {
    const clip = { hash: 'h', metadata }
    const after = applyMembershipTransferProgress(clip, [membership])
    return after === clip ? 'unchanged' : cloudFileTransferProgress(after.metadata)?.percent
  }
  expect(apply({ fileTransfers: [uploading(20, 100)] })).toBe(30)
  expect(apply({ fileTransfers: [uploading(40, 100)] })).toBe('unchanged')
  expect(apply({ fileTransfers: [{ ...uploading(0, 100), state: 'failed' }] })).toBe('unchanged')
  expect(apply({ transferPending: false })).toBe('unchanged')
})

test('what a membership tells of its clip is short and holds nothing empty', () => {
  const clip = {
    title: 't'.repeat(250),
    preview: ' ',
    type: 'file' as const,
    metadata: { syncedFrom: 'Mac', totalSize: 0 },
  }
  expect(membershipDisplayFields(clip, '  ')).toEqual({ title: 't'.repeat(200), type: 'file', deviceName: 'Mac' })
  expect(formatTransferBytePair(1536, 10240)).toBe('1.5 KB / 10 KB')
  expect(formatTransferBytePair(0, 10240)).toBeNull()
})

test.each([
  [new Error('FirebaseError: functions/not-found Nobody has this address.'), 'Nobody has this address.'],
  [new Error('functions/internal '), 'Share failed'],
  [{ message: 'Plain' }, 'Plain'],
  ['text', 'Share failed'],
])('the failure %s reads "%s"', (error, expected) => {
  expect(shareCallableErrorMessage(error)).toBe(expected)
})

test('the picker offers the eight people of late, or those that were asked for', () => {
  const people = Array.from({ length: 9 }, (_, at) => ({ uid: `${at}`, email: `p${at}@example.com`, lastSharedAt: at }))
  expect(recentPeopleForPicker(people, ' ').map(({ uid }) => uid)).toEqual([...'87654321'])
  expect(recentPeopleForPicker(people, 'P0@EX').map(({ uid }) => uid)).toEqual(['0'])
})
