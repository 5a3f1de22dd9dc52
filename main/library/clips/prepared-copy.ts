import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { CapturedClip, ClipboardItem, ItemMetadata } from '../../../packages/shared/clip.ts'
import { contentHash } from '../../core/content-hash.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { makeWhole } from '../../core/whole-files.ts'
import type { Store } from '../store/store.ts'
import { imageDir, offloadImageToDisk, removeImageFile } from './image-files.ts'
import { scheduleThumbnailBackfill } from './lazy-thumbnails.ts'
import { normalizeImageMetadata } from './prepared-picture.ts'
import { findSamePicture } from './same-picture.ts'
import { upsertItem } from './upsert.ts'

/** A copy of which everything that takes time is done: it can be stored at once, or discarded. */
interface PreparedCopy {
  /** Adds a new clip, or counts one more copy of the clip that holds the same. */
  store(metadata?: ItemMetadata, sourceApp?: string): ClipboardItem
  discard(): void
}

/**
 * Does beforehand what would hold up everything else while a copy is stored: writing and comparing a picture, sealing a
 * long text.
 */
export async function prepareCopy(store: Store, clip: CapturedClip): Promise<PreparedCopy> {
  const { type, content } = clip
  const prepared = {
    ...clip,
    hash: contentHash(clip),
    metadata: await normalizeImageMetadata(type, content, clip.metadata),
  }
  if (type === 'image') {
    const picture = await preparePicture(store, prepared)
    return {
      ...picture,
      store(metadata, sourceApp) {
        const item = picture.store(metadata, sourceApp)
        // One that was slow to draw gets its thumbnail now, also on a shelf that is open and asks for no list.
        scheduleThumbnailBackfill(store, [item])
        return item
      },
    }
  }
  const sealedContent = content.length >= LONG_TEXT ? await sealAhead(store, content) : undefined
  return {
    store: (metadata, sourceApp) => upsertItem(store, { ...describe(prepared, metadata, sourceApp), sealedContent }),
    discard() {},
  }
}

async function sealAhead({ cipher }: Store, text: string): Promise<string> {
  await nextTurn()
  const sealed = await cipher.encryptAhead(text)
  await nextTurn()
  // The engine of this language joins the parts of a text only when it is looked at: here rather than while storing.
  void sealed.charCodeAt(sealed.length - 1)
  await nextTurn()
  return sealed
}

type HashedClip = CapturedClip & { hash: string }

function describe(clip: HashedClip, found: ItemMetadata = {}, sourceApp?: string) {
  return { ...clip, sourceApp, metadata: { ...clip.metadata, ...found } }
}

async function preparePicture(store: Store, clip: HashedClip): Promise<PreparedCopy> {
  const id = randomUUID()
  const imagePath = await writeAhead(store, id, clip.content)
  const samePicture = await findSamePicture(store, clip)
  const discard = () => removeImageFile(store, imagePath)
  return {
    discard,
    store(metadata, sourceApp) {
      const copy = { ...describe(clip, metadata, sourceApp), samePicture }
      if (!imagePath) return storeInline(store, copy)
      let storedId = ''
      try {
        const item = upsertItem(store, { ...copy, id, metadata: { ...copy.metadata, imagePath }, isOffloaded: true })
        storedId = item.id
        return item
      } finally {
        // The store failed, or this was another copy of a picture that is there already.
        if (storedId !== id) discard()
      }
    },
  }
}

/** Null for what is no PNG, and when it fails: such a picture goes through the database. */
async function writeAhead(store: Store, id: string, content: string): Promise<string | null> {
  const picture = content.startsWith('data:image/png;') ? dataUrlBytes(content) : null
  if (!picture) return null
  const path = join(imageDir(store), `${id}.png`)
  try {
    await makeWhole(path, (unfinished) => writeFile(unfinished, picture, { mode: 0o600 }))
    return path
  } catch (error) {
    console.warn('[image-files] a picture could not be written ahead:', (error as Error).message)
    return null
  }
}

function storeInline(store: Store, copy: Parameters<typeof upsertItem>[1]): ClipboardItem {
  const item = upsertItem(store, copy)
  if (copy.metadata?.pendingImageSrcs?.length) return item
  try {
    offloadImageToDisk(store, item.id)
  } catch (error) {
    console.error('[image-files] a picture stays in the library file for now:', (error as Error).message)
  }
  return item
}
