import { describe, expect, it } from 'vitest'
import type { ClipboardFlavours } from '../../../platform/clipboard.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { ClipboardLock } from './clipboard-lock.ts'
import {
  clipIdentityHash,
  computePollSignature,
  ImageFingerprintCache,
  imageRecheckIntervalMs,
  publishedImageFlavors,
} from './clipboard-signature.ts'

const MIB = 1024 * 1024

async function signatureOf(flavours: ClipboardFlavours): Promise<string | undefined> {
  const { clipboard } = createMemoryDesktop()
  clipboard.copy(flavours)
  return computePollSignature(await clipboard.snapshot(), 'linux', new ImageFingerprintCache())?.sig
}

describe('the poll signature', () => {
  const list = (path: string) => ({ raw: { 'x-special/gnome-copied-files': Buffer.from(`copy\nfile://${path}`) } })
  it.each([
    ['text', { text: 'a' }, { text: 'b' }],
    ['HTML behind equal text', { text: 'a', html: '<b>a</b>' }, { text: 'a', html: '<i>a</i>' }],
    ['a picture behind equal text', { image: Buffer.from('one') }, { image: Buffer.from('two') }],
    ['files that only their file manager names', list('/a'), list('/b')],
  ])('changes with %s', async (_, first, second) => {
    expect(await signatureOf(first)).toBe(await signatureOf(first))
    expect(await signatureOf(first)).not.toBe(await signatureOf(second))
  })

  it.each([
    ['a picture', { text: 'beside it', raw: { 'image/png': Buffer.alloc(0) } }],
    ['a file list', { text: '/a', raw: { 'text/uri-list': Buffer.alloc(0) } }],
    ['any text', { text: '', html: '' }],
  ])('is missing while the owner does not hand over %s', async (_, flavours) => {
    expect(await signatureOf(flavours)).toBeUndefined()
  })
})

describe('hashing of large pictures', () => {
  it.each([
    [2 * MIB, 0, 0],
    [2 * MIB + 1, 0, 100],
    [3 * MIB, 0, 150],
    [40 * MIB, 0, 1000],
    [MIB, 2999, 0],
    [MIB, 3000, 500],
    [256 * 1024, 3000, 0],
  ])('waits for %d bytes, unchanged for %d ms: %d ms', (bytes, unchanged, wait) =>
    expect(imageRecheckIntervalMs(bytes, unchanged)).toBe(wait),
  )

  it('reads a picture again after its interval, or at once when anything beside it changed', () => {
    const cache = new ImageFingerprintCache()
    let reads = 0
    const read = () => ({ fingerprint: `picture ${++reads}`, bytes: 10 * MIB })
    const at = (rest: string, now: number) => cache.get(rest, now, read)
    expect([at('a', 1000), at('a', 1499), at('a', 1500), at('b', 1501), at('b', 1400)]).toEqual([
      'picture 1',
      'picture 1',
      'picture 2',
      'picture 3',
      'picture 4',
    ])
  })
})

it('reads pictures on macOS by the names that it knows', () => {
  expect(publishedImageFlavors(['text/html', 'image/PNG', 'image/bmp'], 'darwin')).toEqual([
    'image/PNG',
    'public.png',
    'image/bmp',
  ])
})

it('tells clips apart by the look of a picture, then its bytes, then the content', () => {
  const image = { type: 'image', content: 'x', rawHash: 'raw', metadata: { dupKey: 'dhash:0123456789abcdef' } } as const
  expect(clipIdentityHash(image)).toBe('dhash:0123456789abcdef')
  expect(clipIdentityHash({ ...image, type: 'file' })).toBe('raw')
  expect(clipIdentityHash({ type: 'text', content: 'x', hash: 'stored' })).toBe('stored')
  expect(clipIdentityHash({ type: 'text', content: 'x' })).toMatch(/^[\da-f]{64}$/)
})

describe('the clipboard lock', () => {
  it('runs sections one after another, and what is called inside as a part of them', async () => {
    const lock = new ClipboardLock()
    const steps: string[] = []
    const section = (name: string) =>
      lock.run(async () => {
        steps.push(`${name} begins`)
        await lock.run(async () => void steps.push(`${name} inside`))
        await new Promise(setImmediate)
        steps.push(`${name} ends`)
      })
    const refused = lock.run(() => Promise.reject(new Error('no')))
    const all = Promise.all([section('a'), section('b')])
    expect(lock.taken).toBe(true)
    await expect(refused).rejects.toThrow('no')
    await all
    expect(steps).toEqual(['a begins', 'a inside', 'a ends', 'b begins', 'b inside', 'b ends'])
    expect(lock.taken).toBe(false)
  })

  it('takes work that outlives its section for work of its own', async () => {
    const lock = new ClipboardLock()
    const steps: string[] = []
    let late = Promise.resolve()
    await lock.run(async () => {
      late = new Promise((resolve) => setTimeout(resolve, 5)).then(() => lock.run(async () => void steps.push('late')))
    })
    await lock.run(async () => {
      await new Promise((resolve) => setTimeout(resolve, 20))
      steps.push('second')
    })
    await late
    expect(steps).toEqual(['second', 'late'])
  })
})
