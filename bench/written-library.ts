import type { ClipType, ItemMetadata } from '../packages/shared/clip.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { buildHeuristicSearchContext } from '../main/library/clips/search-context.ts'
import type { UpsertInput } from '../main/library/clips/upsert.ts'

const MINUTE = 60_000

/** The same library every time: a generator of its own, and words as often as in real texts. */
function writer(seed: number) {
  let state = seed
  const random = () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
  const syllables = ['re', 'port', 'ma', 'ri', 'con', 'ta', 'ble', 'qu', 'is', 'ner', 'dol', 'ven', 'sti', 'per', 'an']
  const words = Array.from({ length: 20_000 }, () =>
    Array.from({ length: 1 + Math.floor(random() * 4) }, () => syllables[Math.floor(random() * 15)]).join(''),
  )
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!
  const word = () => words[Math.floor(random() ** 4 * words.length)]!
  return { random, pick, text: (count: number) => Array.from({ length: Math.ceil(count) }, word).join(' ') }
}

const APPS = ['Safari', 'Slack', 'Visual Studio Code', 'Figma', 'Mail', 'Notes', 'Terminal', 'Finder', 'Chrome', 'Word']
const DEVICES = ['laptop', 'desktop', 'phone'].map((name) => ({
  deviceId: `device-${name}`,
  deviceName: `Ann's ${name}`,
}))

/** As long as that of a real picture: some 9 KB of JPEG. */
const NO_PICTURE = `data:image/jpeg;base64,${'x'.repeat(12_000)}`

/** Between one clip and the next. */
export const CLIP_MINUTES = 5

/** Clips of all kinds, the last one now. */
export function* writtenClips(count: number, now: number, thumbnails = [NO_PICTURE]): Generator<UpsertInput> {
  const { random, pick, text } = writer(7)
  const sites = Array.from({ length: 300 }, () => `${pick(['www.', ''])}${text(1)}${text(1)}.example.com`)
  for (let i = 0; i < count; i++) {
    const chance = random()
    const type: ClipType =
      chance < 0.55
        ? 'text'
        : chance < 0.75
          ? 'url'
          : chance < 0.83
            ? 'code'
            : chance < 0.9
              ? 'html'
              : chance < 0.96
                ? 'image'
                : 'file'
    const site = `https://${sites[Math.floor(random() ** 3 * sites.length)]}`
    const body = text(3 + random() ** 10 * 2000)
    const names = [`${text(2).replace(' ', '-')}.pdf`]
    const content = {
      text: body,
      url: `${site}/${text(3).replaceAll(' ', '/')}`,
      code: `function ${text(1)}() {\n  return '${body}'\n}`,
      html: `<p style="color:#222">${body}</p>`,
      richtext: body,
      image: '',
      file: JSON.stringify([`/home/ann/${names[0]}`]),
    }[type]
    const at = now - (count - i) * CLIP_MINUTES * MINUTE
    const metadata: ItemMetadata = {
      ...pick(DEVICES),
      devicePlatform: 'linux',
      sourceWindowTitle: text(6),
      sourceUrl: random() < 0.4 ? `${site}/${text(1)}` : undefined,
      provenance: { kind: type === 'code' ? 'code' : type === 'url' ? 'url' : 'text' },
      contentEventAt: at,
      ...(type === 'html' && { plainText: body }),
      ...(type === 'file' && { fileInfos: names.map((name) => ({ name, ext: 'pdf', size: 100_000 })), count: 1 }),
      // A picture lies in a file; its row has the thumbnail.
      ...(type === 'image' && { imagePath: '/none', thumbnail: pick(thumbnails) }),
    }
    const preview = type === 'image' ? 'Image' : type === 'file' ? names[0]! : content.slice(0, 200)
    const sourceApp = pick(APPS)
    metadata.searchContext = buildHeuristicSearchContext({ type, preview, metadata, sourceApp })
    const hash = type === 'image' ? `dhash:${i.toString(16).padStart(16, '0')}` : undefined
    yield {
      type,
      content,
      preview,
      title: preview.slice(0, 80),
      metadata,
      sourceApp,
      hash,
      createdAt: at,
      updatedAt: at,
    }
  }
}

/** Fills the library of the present data folder. */
export function fillLibrary(count: number, thumbnails?: string[]): void {
  const library = new ClipboardDatabase()
  const now = Date.now()
  library.together(() => {
    for (const clip of writtenClips(count, now, thumbnails)) library.upsertItem(clip, clip.createdAt)
  })
  library.close()
}
