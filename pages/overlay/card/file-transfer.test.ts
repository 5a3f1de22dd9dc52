import { expect, test } from 'vitest'
import type { FileTransfer, FileTransferState, ItemMetadata } from '../../../packages/shared/clip.ts'
import type { FileProgressEntry } from '../../store/progress-stores.ts'
import { fileTransferView, resolveFileTransferInfo } from './file-transfer.ts'

const transfers = (...states: FileTransferState[]) => states.map((state) => ({ state, updatedAt: 0 }))
const fromPhone: ItemMetadata = { syncedFrom: 'Pixel 9', fileInfos: [{ name: 'a.pdf' }] }
const running = (phase: 'upload' | 'download', loaded: number): FileProgressEntry => ({ phase, loaded, total: 1000 })

test.each<[string, ItemMetadata, string | undefined, boolean?]>([
  ['one failed file marks the clip', { fileTransfers: transfers('uploading', 'failed') }, 'Sync failed', true],
  [
    'files that never left the other device',
    { ...fromPhone, fileTransfers: transfers('available') },
    'Upload incomplete',
    true,
  ],
  [
    'a size limit says more than that',
    { ...fromPhone, fileTransfers: transfers('over-limit') },
    'Too large to sync',
    false,
  ],
  ['files that can be fetched', { ...fromPhone, files: [{ storagePath: 'a' }] }, undefined],
  ['one of several that failed', { fileTransfers: transfers('available', 'failed') }, '1 of 2 not synced', true],
  [
    'one of several that was deleted',
    { fileTransfers: transfers('ready', 'source-missing') },
    '1 of 2 not found',
    true,
  ],
  [
    'one of several that stayed on the other device',
    { ...fromPhone, files: [{ storagePath: 'a' }], count: 2, leftBehind: [{ name: 'app', reason: 'holds a link' }] },
    '1 of 2 missing',
    false,
  ],
  [
    'a folder that held an unreadable file on the other device',
    { ...fromPhone, files: [{ storagePath: 'a', leftOut: 'key (may not be read)' }] },
    'Partly missing',
    false,
  ],
  [
    'a folder that capture could not copy',
    { fileTransfers: [{ ...transfers('failed')[0]!, assetId: '0' }] },
    'No copy kept',
    false,
  ],
  [
    'records of a wrong shape',
    { fileTransfers: [null, 3, { state: 7 }], files: 'x' } as unknown as ItemMetadata,
    undefined,
  ],
])('says how a transfer stands: %s', (_case, metadata, label, retryable) => {
  const status = resolveFileTransferInfo(metadata)
  expect([status?.label, status?.retryable]).toEqual([label, retryable])
  expect(() => fileTransferView(metadata, undefined)).not.toThrow()
})

test('the reason for a failure is at hand, and with several files which of them it was', () => {
  const failed = { state: 'failed' as const, error: 'The disk is full', updatedAt: 0 }
  const detailOf = (...fileTransfers: FileTransfer[]) => resolveFileTransferInfo({ fileTransfers })?.detail
  expect(detailOf(failed)).toBe('The disk is full')
  expect(detailOf(...transfers('ready'), { ...failed, name: 'a.txt' })).toBe('a.txt (The disk is full)')
})

test.each<[string, ItemMetadata, FileProgressEntry | undefined, Partial<ReturnType<typeof fileTransferView>>]>([
  ['a settled clip shows no bar', { transferPending: false }, undefined, { pill: null, bar: null, incoming: false }],
  [
    'a failed file beside a running one shows both',
    { fileTransfers: transfers('failed', 'uploading') },
    undefined,
    { bar: { label: 'Sync failed', percent: null }, incoming: false },
  ],
  [
    'what has begun never reads 0 %',
    { fileTransfers: transfers('uploading') },
    running('upload', 4),
    { pill: null, bar: { label: 'Uploading 1%', percent: 1 }, byteLabel: '4 B / 1000 B', incoming: false },
  ],
  [
    'an upload that stands still says why',
    { fileTransfers: [{ ...transfers('uploading')[0]!, loaded: 40, total: 100, error: 'Waiting for a connection' }] },
    undefined,
    { pill: null, bar: { label: 'Waiting for a connection', percent: 40 } },
  ],
  [
    'files that another device still sends are on their way',
    { ...fromPhone, files: [], transferPending: true },
    undefined,
    { pill: null, bar: { label: 'On the way…', percent: null }, incoming: true },
  ],
  [
    'files that lie in the cloud come when asked for',
    { ...fromPhone, files: [{ storagePath: 'a' }], transferPending: false },
    running('download', 500),
    { pill: null, bar: { label: 'Downloading 50%', percent: 50 }, byteLabel: '500 B / 1000 B', incoming: true },
  ],
  [
    'files on their way here cannot be opened yet',
    { ...fromPhone, fileTransfers: transfers('downloading') },
    undefined,
    { pill: null, bar: { label: 'Downloading…', percent: null }, incoming: true },
  ],
  [
    'a finished download is no longer on its way',
    { ...fromPhone, files: [{ storagePath: 'a' }], transferPending: true },
    { ...running('download', 1000), doneAt: 1 },
    { incoming: false },
  ],
])('draws the way of files: %s', (_case, metadata, live, expected) => {
  expect(fileTransferView(metadata, live)).toMatchObject(expected)
})
