import { expect, it } from 'vitest'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import { isUploaded, managedFileName, readFileAssets } from './file-assets.ts'
import { mimeForFilename } from '../../core/file-types.ts'

it.each([
  ['', 'file'],
  ['..', '_'],
  ['a:b.txt', 'a_b.txt'],
  ['x/y/c.txt', 'c.txt'],
  ['..\\..\\evil', '.._.._evil'],
])('keeps the name "%s" in its folder', (name, safe) => expect(managedFileName(name)).toBe(safe))

it('gives every file of another device an id that is safe, lasting and its own', () => {
  const files = [
    { storagePath: 'a' },
    { id: '../up', storagePath: 'b' },
    { id: 'up', storagePath: 'c' },
    null,
    { id: 'x' },
  ]
  const metadata = { files } as unknown as ItemMetadata
  const ids = readFileAssets(metadata).map(({ id }) => id)
  expect(ids).toEqual([expect.stringMatching(/^[\da-f]{24}$/), 'up', expect.stringMatching(/^[\da-f]{24}$/)])
  expect(readFileAssets(metadata).map(({ id }) => id)).toEqual(ids)
  expect(readFileAssets({ files: 'x' } as unknown as ItemMetadata)).toEqual([])
})

it('counts a clip as uploaded once each of its files lies in this account', () => {
  const there = (...users: string[]) => ({ files: users.map((user) => ({ id: user, storagePath: `users/${user}/x` })) })
  const clip = (metadata: ItemMetadata, content = '["/a","/b"]') => ({ id: 'clip', content, metadata })
  expect(isUploaded('ann', clip(there('ann', 'ann')))).toBe(true)
  expect(isUploaded('ann', clip(there('ann')))).toBe(false)
  expect(isUploaded('ann', clip(there('ann', 'bob')))).toBe(false)
  expect(isUploaded('ann', clip(there('ann'), ''))).toBe(true)
  expect(isUploaded('ann', clip({}, ''))).toBe(false)
})

it('knows common kinds of files', () => {
  expect(['a.JPG', 'pdf', 'a.constructor'].map(mimeForFilename)).toEqual([
    'image/jpeg',
    'application/pdf',
    'application/octet-stream',
  ])
})
