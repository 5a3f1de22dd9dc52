import { expect, test } from 'vitest'
import { buildFileDownloadPrompt, formatFileBytes, resolveFileDisplayInfos } from './file-display.ts'

const KB = 1024

test.each([
  [0, ''],
  [-1, ''],
  [NaN, ''],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [2 * KB, '2 KB'],
  [10.4 * KB, '10 KB'],
  [KB ** 2, '1 MB'],
  [5000 * KB ** 4, '5000 TB'],
])('%d bytes are "%s"', (bytes, expected) => {
  expect(formatFileBytes(bytes)).toBe(expected)
})

test('files are listed from what is known of them', () => {
  const fileInfos = [
    { name: '.env' },
    { name: 'Plan.PDF', size: 5 },
    { name: 'x', ext: '.TXT' },
    { kind: 'directory', size: 3 },
  ]
  expect(resolveFileDisplayInfos({ fileInfos: fileInfos as never })).toEqual([
    { name: '.env', kind: 'file', ext: '', size: 0 },
    { name: 'Plan.PDF', kind: 'file', ext: 'pdf', size: 5 },
    { name: 'x', kind: 'file', ext: 'txt', size: 0 },
    { name: 'File', kind: 'directory', ext: '', size: 3 },
  ])
  const files = [{ originalName: 'a.zip', name: 'b', logicalSize: 9, size: 4 }]
  expect(resolveFileDisplayInfos({ fileInfos: [], files })).toEqual([
    { name: 'a.zip', kind: 'file', ext: 'zip', size: 9 },
  ])
  expect(resolveFileDisplayInfos({ fileInfos: 'damaged' as never })).toEqual([])
})

test('the question before a download names what will come', () => {
  const one = { fileInfos: [{ name: 'a.txt', size: 2 * KB }] }
  expect(buildFileDownloadPrompt(one)).toEqual({
    title: 'Download a.txt?',
    message: 'a.txt (2 KB) will be saved to your device.',
    fileCount: 1,
    primaryName: 'a.txt',
    totalSizeLabel: '2 KB',
  })
  expect(buildFileDownloadPrompt(null).message).toBe('file will be saved to your device.')
  const folder = { name: 'd', kind: 'directory' as const, size: 99 * KB }
  expect(buildFileDownloadPrompt({ fileInfos: [...one.fileInfos, folder] }, { viaShareSheet: true })).toMatchObject({
    title: 'Download 2 files?',
    message: '2 files (2 KB) will open in the share sheet to save or open.',
  })
})
