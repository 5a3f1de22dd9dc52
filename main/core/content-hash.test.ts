import { expect, test } from 'vitest'
import { computeClipHash, computeClipHashFromBytes, hashPicture, withHash } from './content-hash.ts'

test('a clip has the hash by which stored libraries and the cloud know it, however it is worked out', async () => {
  const content = 'größer 😀'
  const bytes = new TextEncoder().encode(content)
  // sha256 of "text:größer 😀".
  const known = '9e0c8c7afc3f4e6193b8d3db7c44d8a085ea35faa1f1cfac1c79ff125be02afd'
  expect(computeClipHash('text', content)).toBe(known)
  expect(computeClipHashFromBytes('text', bytes)).toBe(known)
  expect(computeClipHash('code', content)).not.toBe(known)

  const long = content.repeat(20_000)
  expect((await withHash({ type: 'text', content: long })).hash).toBe(computeClipHash('text', long))
  expect(await hashPicture(bytes)).toBe(computeClipHash('image', content))
})
