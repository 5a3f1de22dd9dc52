import sharp from 'sharp'
import { afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import { libraryFolder } from '../../../test/library-fixture.ts'
import { computeClipHashFromBytes } from '../../core/content-hash.ts'
import { dataUrlBytes, encodeJpeg, jpegDataUrl, pngDataUrl } from '../../core/pictures.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { stableImageHash } from '../../core/pictures.ts'

const T = Date.UTC(2026, 0, 10, 12)
const MINUTE = 60_000

const page = async (words: string) => {
  const text = `<text x="40" y="300" font-family="sans-serif" font-size="20">${words}</text>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="900"><rect width="1200" height="900" fill="#fff"/>${text}</svg>`
  return sharp(Buffer.from(svg)).png().toBuffer()
}
/** A picture as capture describes it. */
const clipOf = async (picture: Buffer, metadata: ItemMetadata = {}) => ({
  type: 'image' as const,
  content: pngDataUrl(picture),
  hash: computeClipHashFromBytes('image', picture),
  metadata: {
    width: 1200,
    height: 900,
    thumbnail: jpegDataUrl((await encodeJpeg(picture, 480, 78))!.bytes),
    dupKey: (await stableImageHash(picture))!,
    ...metadata,
  },
})

let invoice: Buffer
let letter: Buffer
let invoiceAgain: Buffer
/** The look-alike key of them all. */
let key: string
beforeAll(async () => {
  ;[invoice, letter] = await Promise.all([page('Invoice 1024: 318 €'), page('Invoice 1024: 813 €')])
  invoiceAgain = await sharp(invoice).png({ compressionLevel: 1 }).toBuffer()
  key = (await stableImageHash(invoice))!
})

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const count = () => library.countActiveItems()

test('different pages have one key', async () => {
  expect([await stableImageHash(invoice), await stableImageHash(letter)]).toEqual([key, key])
  expect(invoiceAgain).not.toEqual(invoice)
})

describe('a copied picture', () => {
  const copy = async (picture: Buffer, at: number) => {
    const clip = await clipOf(picture)
    const samePicture = await library.findSamePicture(clip, at)
    return library.upsertItem({ ...clip, samePicture, createdAt: at, updatedAt: at }, at)
  }

  test.each([
    ['the same, later', () => invoice, 5000, 1],
    ['re-encoded, at once', () => invoiceAgain, 800, 1],
    ['re-encoded, later', () => invoiceAgain, 801, 2],
    ['another of its key, at once', () => letter, 500, 2],
  ])('%s', async (_name, picture, later, clips) => {
    const { id } = await copy(invoice, T)
    library.offloadImageToDisk(id)
    await copy(picture(), T + later)
    expect(count()).toBe(clips)
  })

  test('joins the clip that an older version made of it', async () => {
    const { id } = library.upsertItem({ ...(await clipOf(invoice)), hash: key, createdAt: T }, T)
    expect(await copy(letter, T + MINUTE)).toMatchObject({ copyCount: 1 })
    expect(await copy(invoice, T + MINUTE)).toMatchObject({ id, copyCount: 2, hash: key })
  })
})

describe('a picture from the cloud', () => {
  const receive = async (picture: Buffer, deviceId: string, minutes: number, hash = key, id?: string) => {
    const at = T + minutes * MINUTE
    return library.receiveClip({ ...(await clipOf(picture, { deviceId })), hash, id, createdAt: at, updatedAt: at })
  }

  test.each([
    ['re-encoded, another device, 90 s apart', () => invoiceAgain, 'phone', 1.5, 1],
    ['re-encoded, another device, 3 min apart', () => invoiceAgain, 'phone', 3, 2],
    ['re-encoded, the same device', () => invoiceAgain, 'laptop', 1, 2],
    ['another of its key', () => letter, 'phone', 1, 2],
  ])('%s', async (_name, picture, device, minutes, clips) => {
    const clip = await clipOf(invoice, { deviceId: 'laptop' })
    library.upsertItem({ ...clip, createdAt: T, updatedAt: T }, T)
    await receive(picture(), device, minutes, `exact ${device}`)
    expect(count()).toBe(clips)
  })

  test('whose hash is a key that others share stays one clip, and apart from them', async () => {
    const first = await receive(invoice, 'phone', 0, key, 'first')
    const second = await receive(letter, 'phone', 1, key, 'second')
    expect(second.hash).toBe(computeClipHashFromBytes('image', letter))
    for (const clip of [first, second]) {
      const picture = dataUrlBytes(clip.content)!
      expect(await receive(picture, 'phone', 60, key, clip.id)).toMatchObject({ id: clip.id })
    }
    // The account knows it by the id that another device gave it.
    expect(await receive(invoiceAgain, 'phone', 90, key, 'adopted')).toMatchObject({ id: 'first' })
    expect(count()).toBe(2)
  })
})

describe('a library in which different pictures share a hash', () => {
  let album: string
  beforeEach(async () => {
    let at = T
    for (const [id, picture] of Object.entries({ invoice, letter, again: invoiceAgain }))
      library.upsertItem({ ...(await clipOf(picture)), id, hash: id, createdAt: at++ })
    library['store'].run('UPDATE clipboard_items SET hash = ?', key)
    album = library.createCollection('Album').id
    library.addToCollection(album, 'letter')
    library.close()
    library = folder.open()
  })

  test('gets one for each, and loses none from its collections', async () => {
    const hashes = () => ['invoice', 'letter', 'again'].map((id) => library.getHashForId(id))
    await expect
      .poll(hashes)
      .toEqual([key, ...[letter, invoiceAgain].map((it) => computeClipHashFromBytes('image', it))])
    expect(library.getCollectionIds('letter')).toEqual([album])
    library.removeFromCollection(album, 'invoice')
    expect(library.getCollectionIds('letter')).toEqual([album])
  })

  test('joins only those that show the same, and erases none', async () => {
    const joined: string[] = []
    await library.dedupImages((clips) => joined.push(...clips.map(({ id }) => id)))
    expect(joined).toEqual(['again'])
    expect(['invoice', 'letter', 'again'].map((id) => library.isLive(id))).toEqual([true, true, false])
    expect(library.isTrashed('again')).toBe(true)
  })

  test('restores and erases the very picture that was meant', async () => {
    library.softDeleteItems(['invoice', 'letter'])
    expect(library.hasLiveCopy('letter')).toBe(false)
    library.purgeDeletedItemLocal('invoice')
    library.purgeDeletedByHash(key)
    expect(await library.restoreAllTrashedLocal()).toEqual(['letter'])
  })
})
