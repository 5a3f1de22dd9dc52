import { describe, expect, test } from 'vitest'
import {
  clipUrl,
  clipVideoTitle,
  clipVisualThumbnail,
  extensionOf,
  isCaptionableVisualClip,
  isPlayableVideoClip,
  isPreviewableMediaClip,
  isUncaptionedVisualForSearch,
  fileNamesOf,
  isVideoFileClip,
  localVideoFilePaths,
  type ClipMediaFields,
} from './clip-media.ts'
import { unprovenHash } from './unproven-clips.ts'
import { extractYoutubeVideoId, youtubeHoverEmbedUrl } from './youtube-links.ts'

const clip = (fields: Partial<ClipMediaFields>): ClipMediaFields => ({
  type: 'text',
  content: '',
  title: '',
  preview: '',
  metadata: {},
  ...fields,
})
const VIDEO = 'https://www.youtube.com/watch?v=abc123XYZ'

describe('videos', () => {
  test('files are known by any of their names', () => {
    expect(isVideoFileClip(clip({ type: 'file', metadata: { fileInfos: [{ name: 'Trip.MOV' }] } }))).toBe(true)
    expect(isVideoFileClip(clip({ type: 'file', metadata: { files: [{ name: 'a.txt' }] }, preview: 'b.mp4' }))).toBe(
      true,
    )
    expect(isVideoFileClip(clip({ type: 'text', title: 'b.mp4' }))).toBe(false)
    expect(isVideoFileClip(clip({ type: 'file', metadata: { fileInfos: 5, files: null } as never }))).toBe(false)
    expect(['/a.b/c', 'C:\\x.y\\.mov', 'a.tar.GZ'].map(extensionOf)).toEqual(['', 'mov', 'gz'])
  })

  test.each([
    ['https://youtu.be/abc123XYZ?t=3', 'abc123XYZ'],
    ['https://music.youtube.com/watch?v=abc!12.3XYZ', 'abc123XYZ'],
    ['https://m.youtube.com/shorts/abc123XYZ/', 'abc123XYZ'],
    ['https://youtube.com/watch?v=abc12', null],
    ['https://youtube.com/channel/abc123XYZ', null],
    ['https://youtube.example.com/watch?v=abc123XYZ', null],
    ['watch?v=abc123XYZ', null],
  ])('%s shows the video %s', (url, id) => {
    expect(extractYoutubeVideoId(url)).toBe(id)
  })

  test('the hover preview is a silent loop of ten seconds', () => {
    expect(youtubeHoverEmbedUrl('abc123XYZ')).toBe(
      'https://www.youtube.com/embed/abc123XYZ?autoplay=1&mute=1&controls=0&modestbranding=1&rel=0&playsinline=1&start=0&end=10&loop=1&playlist=abc123XYZ',
    )
  })

  test('the local file is our own finished copy, else the original', () => {
    const asset = (snapshotPath: string, state: string) => ({ snapshotPath, status: { state } })
    const item = clip({
      type: 'file',
      content: '["/content.mp4"]',
      metadata: { localAssets: [asset('/half', 'preparing'), asset('/whole', 'ready')], paths: ['/original'] } as never,
    })
    expect(localVideoFilePaths(item)).toEqual(['/whole', '/original', '/content.mp4'])
    expect(localVideoFilePaths(clip({ content: 'no list', metadata: { paths: 7 } as never }))).toEqual([])
  })

  test('of several files the first is played, and all are named', () => {
    const copied = (...names: string[]) => {
      const content = JSON.stringify(names.map((name) => `/home/ann/${name}`))
      const metadata = { fileInfos: names.slice(0, 2).map((name) => ({ name })) } as never
      return clip({ type: 'file', content, preview: names.join(', '), metadata })
    }
    const mixed = copied('table.xlsx', 'cat.png', 'trip.mp4')
    expect([isPlayableVideoClip(mixed), isPlayableVideoClip(copied('trip.mp4', 'table.xlsx'))]).toEqual([false, true])
    expect(fileNamesOf(mixed)).toEqual(['table.xlsx', 'cat.png', 'trip.mp4'])
  })

  test('titles come from the best source there is', () => {
    const metadata = { mediaTitle: ' ', pageTitle: 'Page' }
    expect(clipVideoTitle(clip({ metadata: { ...metadata, fileInfos: [{ name: 'a.mp4' }] } }))).toBe('a.mp4')
    expect(clipVideoTitle(clip({ metadata, title: 'Title' }))).toBe('Page')
    expect(clipVideoTitle(clip({}))).toBe('Video')
  })
})

test('the address of a clip', () => {
  const metadata = { url: ' ', sourceUrl: 'https://a.org' }
  expect(clipUrl(clip({ type: 'url', content: ' https://b.org\n', metadata }))).toBe('https://b.org')
  expect(clipUrl(clip({ content: 'https://b.org', metadata }))).toBe('https://a.org')
  expect(clipUrl(clip({}))).toBe('')
})

describe('pictures', () => {
  test('secrets are neither played, previewed nor captioned', () => {
    const image = clip({ type: 'image' })
    const link = clip({ type: 'url', content: VIDEO })
    expect([isPreviewableMediaClip(image), isCaptionableVisualClip(image), isPlayableVideoClip(link)]).toEqual([
      true,
      true,
      true,
    ])
    image.metadata = link.metadata = { sensitive: true }
    expect([isPreviewableMediaClip(image), isCaptionableVisualClip(image), isPlayableVideoClip(link)]).toEqual([
      false,
      false,
      false,
    ])
  })

  test('no site is asked for the picture of a secret', () => {
    const link = clip({ type: 'url', content: VIDEO, metadata: { sensitive: true } })
    expect(clipVisualThumbnail(link)).toBeNull()
    const [kept, remote] = ['data:image/png;base64,AA==', 'https://a.org/1.png']
    expect(clipVisualThumbnail({ ...link, metadata: { sensitive: true, thumbnail: kept } })).toBe(kept)
    expect(clipVisualThumbnail({ ...link, metadata: { sensitive: true, thumbnail: remote } })).toBeNull()
  })

  test('no address is called that somebody else may have written', () => {
    const link = clip({ type: 'url', content: 'https://a.org', metadata: { thumbnail: 'https://a.org/1.png' } })
    expect(clipVisualThumbnail(link)).toBe('https://a.org/1.png')
    expect(clipVisualThumbnail({ ...link, hash: unprovenHash('c1') })).toBeNull()
  })

  test('a link is captioned when a picture stands for it, and only once', () => {
    expect(isCaptionableVisualClip(clip({ type: 'url', content: 'https://a.org' }))).toBe(false)
    const video = clip({ type: 'url', content: VIDEO, metadata: { thumbnail: 'clip-media://x' } })
    expect(clipVisualThumbnail(video)).toBe('https://i.ytimg.com/vi/abc123XYZ/hqdefault.jpg')
    expect(isUncaptionedVisualForSearch(video)).toBe(true)
    for (const done of [{ caption: 'A cat' }, { captionTags: ['', 'cat'] }, { ocrText: 'cat' }]) {
      expect(isUncaptionedVisualForSearch({ ...video, metadata: done })).toBe(false)
    }
  })
})
