import type { ClipboardListItem, ItemMetadata } from '../packages/shared/clip.ts'
import { SYSTEM_COLLECTIONS, type Collection } from '../packages/shared/search-filters.ts'

const MINUTE_MS = 60_000

/** A small picture of hills under a sky, in the colours given. */
export function landscape(sky: string, sun: string, far: string, near: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 400"><rect width="640" height="400" fill="${sky}"/><circle cx="470" cy="130" r="52" fill="${sun}"/><path d="M0 290 150 170 290 280 420 190 640 320V400H0Z" fill="${far}"/><path d="M0 340 200 260 380 350 640 280V400H0Z" fill="${near}"/></svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

const MAC: ItemMetadata = { deviceId: 'a1b2c3d4e5f60718', deviceName: 'studio (darwin)', devicePlatform: 'darwin' }
const PHONE: ItemMetadata = { deviceId: '99aa88bb77cc66dd', deviceName: 'Pixel 9', devicePlatform: 'android' }

export type Sample = Partial<ClipboardListItem> & { ago: number }

/** One clip of every kind that the shelf can show, newest first; `ago` is its age in minutes. */
const SAMPLES: Sample[] = [
  {
    ago: 0,
    preview: 'Ready for review: the new onboarding copy is in the shared folder. Comments by Thursday, please.',
    sourceApp: 'Slack',
    metadata: { provenance: { kind: 'chat', channel: 'design' } },
  },
  {
    ago: 2,
    type: 'url',
    title: 'The layout of a page — a short history of the grid',
    preview: 'https://typography.example/articles/grid',
    content: 'https://typography.example/articles/grid',
    sourceApp: 'Firefox',
    copyCount: 3,
    metadata: { url: 'https://typography.example/articles/grid', pageTitle: 'The layout of a page' },
  },
  {
    ago: 5,
    type: 'code',
    preview:
      'export function fold<T, R>(list: readonly T[], start: R, step: (sum: R, one: T) => R): R {\n  let sum = start\n  for (const one of list) sum = step(sum, one)\n  return sum\n}\n\nconsole.log(fold([1, 2, 3], 0, (a, b) => a + b))',
    sourceApp: 'Visual Studio Code',
    isPinned: true,
    metadata: { provenance: { kind: 'code' }, lines: 7 },
  },
  {
    ago: 9,
    type: 'image',
    title: 'Image 1280 × 800',
    sourceApp: 'Figma',
    metadata: {
      thumbnail: landscape('#f6b26b', '#fff2cc', '#a64d79', '#4c1130'),
      width: 1280,
      height: 800,
      dupKey: 'd1',
    },
  },
  { ago: 14, preview: '#3D7EFF', metadata: { color: { hex: '#3d7eff', format: 'hex', raw: '#3D7EFF' } } },
  {
    ago: 21,
    preview: 'correct-horse-battery-staple-91',
    sourceApp: 'Terminal',
    metadata: { sensitive: true },
  },
  {
    ago: 34,
    type: 'file',
    title: 'Quarterly report.pdf',
    preview: 'Quarterly report.pdf',
    content: '["/home/robin/Documents/Quarterly report.pdf"]',
    sourceApp: 'Files',
    metadata: {
      count: 1,
      totalSize: 2_483_000,
      fileInfos: [{ name: 'Quarterly report.pdf', kind: 'file', ext: 'pdf', size: 2_483_000 }],
    },
  },
  {
    ago: 48,
    title: 'Invoice 2041 for March',
    preview:
      'Dear Robin,\n\nplease find attached the invoice for March. It is due on the 14th.\n\nKind regards\nAlma Weiss',
    sourceApp: 'Mail',
    isFavorite: true,
    metadata: { provenance: { kind: 'email', subject: 'Invoice 2041', sender: { name: 'Alma Weiss' } } },
  },
  {
    ago: 75,
    type: 'file',
    title: 'Walkthrough.mp4',
    preview: 'Walkthrough.mp4',
    content: '["/home/robin/Videos/Walkthrough.mp4"]',
    metadata: {
      count: 1,
      totalSize: 48_300_000,
      mediaDuration: 94,
      thumbnail: landscape('#1b2a41', '#f2f4f8', '#324a5f', '#0c1821'),
      fileInfos: [{ name: 'Walkthrough.mp4', kind: 'file', ext: 'mp4', size: 48_300_000 }],
    },
  },
  {
    ago: 130,
    preview: '14 Harbour Street, 2nd floor, Galway',
    metadata: { ...PHONE, entities: { addresses: ['14 Harbour Street, Galway'] } },
  },
  {
    ago: 190,
    type: 'html',
    title: 'Meeting notes',
    preview: 'Meeting notes\n• Ship the shelf on Monday\n• Ask for better icons\n• Cake',
    content:
      '<h1>Meeting notes</h1><ul><li>Ship the shelf on Monday</li><li>Ask for better icons</li><li>Cake</li></ul>',
    sourceApp: 'Notion',
  },
  {
    ago: 260,
    preview:
      '2026-03-02 09:14:07 ERROR worker-3 connection refused (attempt 5 of 5)\n2026-03-02 09:14:07 WARN  worker-3 giving up',
    sourceApp: 'Terminal',
    metadata: { provenance: { kind: 'log' } },
  },
]

const FILLERS = [
  'Bread, olives, two lemons, coffee',
  'Thanks — that solved it!',
  'The train leaves at 07:42 from platform 6',
  'git rebase --interactive HEAD~3',
  'Reference: VX-20418-77',
  'Could you send me the address again?',
  'flat white, oat milk',
]

export function toClip({ ago, metadata, ...sample }: Sample, place: number, now = Date.now()): ClipboardListItem {
  const createdAt = now - ago * MINUTE_MS
  const preview = sample.preview ?? ''
  return {
    id: `clip-${place}`,
    type: 'text',
    content: preview,
    preview,
    title: preview.split('\n')[0]?.slice(0, 60) ?? '',
    isFavorite: false,
    isPinned: false,
    copyCount: 1,
    sourceApp: null,
    createdAt,
    updatedAt: createdAt,
    hash: `hash-${place}`,
    collectionIds: [],
    ...sample,
    metadata: { ...MAC, ...metadata },
  }
}

/** A library of some size, newest first: a clip of every kind, then plain ones. */
export function sampleClips(count = 40, now = Date.now()): ClipboardListItem[] {
  return Array.from({ length: count }, (_, place) => {
    const sample = SAMPLES[place] ?? {
      ago: 300 + place * 7,
      preview: `${FILLERS[place % FILLERS.length]} (${place + 1})`,
      sourceApp: ['Notes', 'Slack', 'Firefox', null, 'Mail'][place % 5],
    }
    return toClip(sample, place, now)
  })
}

const collection = (id: string, name: string, sortOrder: number, rest: Partial<Collection> = {}): Collection => ({
  id,
  name,
  sortOrder,
  isSystem: true,
  kind: 'system',
  rules: null,
  enabled: true,
  createdAt: 0,
  ...rest,
})

export const SAMPLE_COLLECTIONS: Collection[] = [
  collection(SYSTEM_COLLECTIONS.ALL, 'All Items', 0),
  collection(SYSTEM_COLLECTIONS.FAVORITES, 'Favorites', 1, { itemCount: 1 }),
  collection(SYSTEM_COLLECTIONS.PINNED, 'Pinned', 2, { itemCount: 1 }),
  collection(SYSTEM_COLLECTIONS.PHOTOS, 'Photos', 3, { kind: 'smart' }),
  collection(SYSTEM_COLLECTIONS.CODE, 'Code', 4, { kind: 'smart' }),
  collection(SYSTEM_COLLECTIONS.LINKS, 'Links', 5, { kind: 'smart' }),
  collection(SYSTEM_COLLECTIONS.FILES, 'Files', 6, { kind: 'smart' }),
  collection('trip', 'Galway trip', 7, { isSystem: false, kind: 'manual', itemCount: 0 }),
]
