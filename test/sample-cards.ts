import type { ClipboardListItem, ItemMetadata } from '../packages/shared/clip.ts'
import { landscape, toClip, type Sample } from './sample-library.ts'

const file = (name: string, size: number, metadata: ItemMetadata = {}): Omit<Sample, 'ago'> => ({
  type: 'file',
  title: name,
  preview: name,
  content: JSON.stringify([`/home/robin/${name}`]),
  metadata: {
    count: 1,
    totalSize: size,
    sourceLocation: `/home/robin/${name}`,
    fileInfos: [{ name, kind: 'file', ext: name.split('.').at(-1), size }],
    ...metadata,
  },
})

const COAST = landscape('#f6b26b', '#fff2cc', '#a64d79', '#4c1130')
const NIGHT = landscape('#1b2a41', '#f2f4f8', '#324a5f', '#0c1821')

const CODE =
  'interface Clip { id: string; size?: number }\n\n// The newest one wins\nexport const newest = (clips: Clip[]) =>\n  clips.toSorted((a, b) => b.size! - a.size!)[0]\n\nconsole.log(newest([{ id: "a", size: 12 }]))'

const LONG =
  'Thank you for the quick answer. We would like to go ahead with the second option, but with delivery in the first week of June, since the hall is booked until then. Could you confirm the price for all 14 panels, and tell us whom to call on the day? The gate code has changed since your last visit.'

/** Every look that a card can have, by name. */
const CARDS: Record<string, Omit<Sample, 'ago'>> = {
  text: { preview: LONG, title: `${LONG.slice(0, 60)}…`, sourceApp: 'Slack', copyCount: 3 },
  'titled text': {
    title: 'Invoice 2041 for March, with the corrected address and the new tax number',
    preview: `Dear Robin, ${LONG}`,
    sourceApp: 'Mail',
    isFavorite: true,
    isPinned: true,
    metadata: { provenance: { kind: 'email' } },
  },
  link: {
    type: 'url',
    title: 'typography.example',
    preview: 'https://typography.example/articles/a-short-history-of-the-grid?from=newsletter',
    content: 'https://typography.example/articles/a-short-history-of-the-grid?from=newsletter',
    sourceApp: 'Firefox',
    metadata: {
      url: 'https://typography.example/articles/a-short-history-of-the-grid?from=newsletter',
      sourceUrl: 'https://typography.example/articles',
      pageTitle: 'The layout of a page — a short history of the grid in print and on screens',
    },
  },
  'link with picture': {
    type: 'url',
    title: 'coast.example',
    preview: 'https://coast.example/walks/cliffs',
    content: 'https://coast.example/walks/cliffs',
    sourceApp: 'Google Chrome',
    metadata: { url: 'https://coast.example/walks/cliffs', pageTitle: 'Ten walks along the cliffs', thumbnail: COAST },
  },
  code: {
    type: 'code',
    title: 'interface Clip { id: string; size?: number }',
    preview: CODE.replace(/\s+/g, ' ').slice(0, 120),
    content: CODE,
    sourceApp: 'Visual Studio Code',
    metadata: { provenance: { kind: 'code' } },
  },
  picture: {
    type: 'image',
    title: 'Image 1280 × 800',
    sourceApp: 'Figma',
    metadata: { thumbnail: COAST, sourceUrl: 'https://www.figma.com/file/1' },
  },
  screenshot: { type: 'image', title: 'Screenshot', metadata: { thumbnail: NIGHT } },
  'picture on its way': { type: 'image', title: 'Image', sourceApp: 'Safari', metadata: {} },
  'lost picture': { type: 'image', title: 'Image', sourceApp: 'Safari', metadata: { pendingImageError: true } },
  color: {
    preview: 'rgb(61, 126, 255)',
    sourceApp: 'Figma',
    metadata: { color: { hex: '#3d7eff', format: 'rgb', raw: 'rgb(61, 126, 255)' } },
  },
  secret: { preview: 'correct-horse-battery-staple-91', sourceApp: 'Terminal', metadata: { sensitive: true } },
  document: { ...file('Quarterly report for the whole of the northern region.pdf', 2_483_000), sourceApp: 'Files' },
  'document with picture': file('Floor plan.pdf', 812_000, { thumbnail: COAST }),
  folder: file('Photos from Galway', 0, {
    totalSize: undefined,
    fileInfos: [{ name: 'Photos from Galway', kind: 'directory', size: 38 }],
  }),
  photos: {
    ...file('Cliffs.jpg', 5_242_880, { count: 3, imageCount: 3 }),
    title: '3 photos',
    sourceApp: 'Finder',
  },
  song: file('Slow river.mp3', 7_340_000, {
    mediaTitle: 'Slow river',
    mediaArtist: 'The Harbour Quartet',
    mediaDuration: 251,
  }),
  video: file('Walkthrough of the new shelf.mp4', 48_300_000, { mediaDuration: 94, thumbnail: NIGHT }),
  'failed upload': file('Archive.zip', 912_000_000, {
    fileTransfers: [{ state: 'failed', error: 'The connection was lost', updatedAt: 0 }],
  }),
  uploading: file('Plans.zip', 91_000_000, {
    fileTransfers: [{ state: 'uploading', loaded: 31_000_000, total: 91_000_000, updatedAt: 0 }],
  }),
  incoming: file('Slides.key', 31_000_000, {
    syncedFrom: 'Pixel 9',
    deviceName: 'Pixel 9',
    devicePlatform: 'android',
    fileTransfers: [{ state: 'downloading', loaded: 12_000_000, total: 31_000_000, updatedAt: 0 }],
  }),
  address: {
    preview: '14 Harbour Street, 2nd floor, Galway',
    metadata: {
      deviceId: '99aa88bb77cc66dd',
      deviceName: 'Pixel 9',
      devicePlatform: 'android',
      entities: { addresses: ['14 Harbour Street, Galway'] },
    },
  },
  'rich text': {
    type: 'html',
    title: 'Meeting notes Ship the shelf on Monday…',
    preview: 'Meeting notes Ship the shelf on Monday Ask for better icons Cake',
    content: '<h1>Meeting notes</h1><p>Ship the shelf on Monday</p>',
    sourceApp: 'Notion',
    metadata: { sourceUrl: 'https://www.notion.so/notes' },
  },
  log: {
    preview:
      '2026-03-02 09:14:07 ERROR worker-3 connection refused (attempt 5 of 5) 2026-03-02 09:14:07 WARN giving up',
    sourceApp: 'Terminal',
    metadata: { provenance: { kind: 'log' } },
  },
  twin: { type: 'image', title: 'Image', sourceApp: 'Preview', metadata: { thumbnail: COAST, dupKey: 'twin' } },
  'other twin': { type: 'image', title: 'Image', sourceApp: 'Preview', metadata: { thumbnail: COAST, dupKey: 'twin' } },
}

/** The clips of these cards, or of all, newest first. */
export const sampleCards = (names = Object.keys(CARDS)): ClipboardListItem[] =>
  names.map((name, place) => toClip({ ago: place * 17 + 3, ...CARDS[name] }, place))
