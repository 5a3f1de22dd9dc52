import { describe, expect, test } from 'vitest'
import { imageExifSearchText, looksLikeScreenshotSource, parseImageExif } from './image-exif.ts'

const MAKE = 0x010f
const MODEL = 0x0110
const SOFTWARE = 0x0131
const DATE = 0x0132
const EXIF = 0x8769
const DATE_ORIGINAL = 0x9003

type Entry = [tag: number, value: string | Entry[]]

/** A TIFF file with one directory; a list as value becomes the Exif sub-directory. */
function tiff(entries: Entry[], littleEndian = true): Uint8Array {
  const bytes = new Uint8Array(2_000)
  const view = new DataView(bytes.buffer)
  let free = 8
  const writeIfd = (list: Entry[]): number => {
    const start = free
    free += 2 + list.length * 12 + 4
    view.setUint16(start, list.length, littleEndian)
    list.forEach(([tag, value], i) => {
      const entry = start + 2 + i * 12
      const isText = typeof value === 'string'
      view.setUint16(entry, tag, littleEndian)
      view.setUint16(entry + 2, isText ? 2 : 4, littleEndian)
      view.setUint32(entry + 4, isText ? value.length + 1 : 1, littleEndian)
      if (isText && value.length < 4) return bytes.set(new TextEncoder().encode(value), entry + 8)
      view.setUint32(entry + 8, isText ? free : writeIfd(value), littleEndian)
      if (!isText) return
      bytes.set(new TextEncoder().encode(value), free)
      free += value.length + 1
    })
    return start
  }
  bytes.set(new TextEncoder().encode(littleEndian ? 'II' : 'MM'))
  view.setUint16(2, 42, littleEndian)
  view.setUint32(4, writeIfd(entries), littleEndian)
  return bytes.slice(0, free)
}

function jpeg(...segments: Uint8Array[]): Uint8Array {
  const marked = segments.flatMap((data) => [0xff, 0xe1, (data.length + 2) >> 8, (data.length + 2) & 0xff, ...data])
  return Uint8Array.from([0xff, 0xd8, ...marked, 0xff, 0xda, 0, 2, 1, 2, 3])
}

const exifSegment = (data: Uint8Array) => Uint8Array.from([...new TextEncoder().encode('Exif\0\0'), ...data])
const PHOTO: Entry[] = [
  [MAKE, 'Leica Camera'],
  [MODEL, 'Q3'],
  [SOFTWARE, '1.0'],
  [DATE, '2024:05:01 10:00:00'],
  [EXIF, [[DATE_ORIGINAL, '2024:04:30 18:00:00']]],
]
const FACTS = {
  make: 'Leica Camera',
  model: 'Q3',
  software: '1.0',
  takenAt: new Date(2024, 4, 1, 10).getTime(),
}

describe('facts of a picture', () => {
  test('TIFF in both byte orders, and JPEG behind another segment of the same type', () => {
    const xmp = new TextEncoder().encode('http://ns.adobe.com/xap/1.0/\0<x/>')
    expect(parseImageExif(tiff(PHOTO))).toEqual(FACTS)
    expect(parseImageExif(tiff(PHOTO, false))).toEqual(FACTS)
    expect(parseImageExif(jpeg(xmp, exifSegment(tiff(PHOTO, false))))).toEqual(FACTS)
    // A view into a larger buffer, as Node's file reads give it.
    expect(parseImageExif(Uint8Array.from([0, 0, 0, ...tiff(PHOTO)]).subarray(3))).toEqual(FACTS)
  })

  test.each(['    :  :     :  :  ', '0000:00:00 00:00:00'])('a camera without a clock wrote %j', (unset) => {
    const facts = parseImageExif(tiff([[DATE, unset], PHOTO[4]!]))
    expect(facts).toEqual({ takenAt: new Date(2024, 3, 30, 18).getTime() })
  })

  test('no facts', () => {
    expect(parseImageExif(Uint8Array.from([0x89, 0x50, 0x4e, 0x47, ...new Uint8Array(50)]))).toBeNull()
    expect(parseImageExif(tiff(PHOTO).subarray(0, 11))).toBeNull()
    expect(parseImageExif(tiff([[MAKE, 'x'.repeat(128)]]))).toBeNull()
    const cut = jpeg(exifSegment(tiff(PHOTO)))
    expect(parseImageExif(cut.subarray(0, 100))).toBeNull()
  })

  test('a file cut off in its directory keeps the facts before the cut', () => {
    expect(parseImageExif(tiff([[MODEL, 'Q3'], ...PHOTO]).subarray(0, 30))).toEqual({ model: 'Q3' })
  })

  test('every damaged byte leaves an answer', () => {
    const file = jpeg(exifSegment(tiff(PHOTO)))
    for (let i = 2; i < file.length; i++) {
      for (const value of [0, 0x7f, 0xff]) {
        const damaged = Uint8Array.from(file)
        damaged[i] = value
        expect(() => parseImageExif(damaged)).not.toThrow()
      }
    }
  })

  test('directories that point to themselves come to an end', () => {
    const file = new Uint8Array(10 + 65_535 * 12)
    const view = new DataView(file.buffer)
    file.set([0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0xff, 0xff])
    for (let entry = 10; entry < file.length; entry += 12) {
      view.setUint16(entry, EXIF)
      view.setUint32(entry + 8, 8)
    }
    expect(parseImageExif(file)).toBeNull()
  })
})

test('what a search reads', () => {
  expect(imageExifSearchText(FACTS)).toBe('Leica Camera Q3 1.0')
  expect(imageExifSearchText({ make: 'Leica', software: '1.0' })).toBe('Leica 1.0')
  expect(looksLikeScreenshotSource('Snipping Tool')).toBe(true)
  expect(looksLikeScreenshotSource(null, 'Untitled', 'GNOME-Screenshot')).toBe(true)
  expect(looksLikeScreenshotSource('Grabber', 'Notes')).toBe(false)
})
