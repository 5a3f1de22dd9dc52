import { randomUUID } from 'node:crypto'
import { open, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { CapturedClip } from '../../packages/shared/clip.ts'
import { dataUrlBytes } from '../core/pictures.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { imageDir } from '../library/clips/image-files.ts'

/** A picture that waits for its clip. */
export interface PictureAhead {
  /** The id that the clip has to get. */
  id: string
  path: string
}

/**
 * Writes a copied picture where the library keeps them, before the clip is stored: through the database it would hold
 * everything up for as long as the disk takes. Null for other clips, and when it fails; they go the long way.
 */
export async function writePictureAhead(
  { store }: ClipboardDatabase,
  { type, content }: CapturedClip,
): Promise<PictureAhead | null> {
  const picture = type === 'image' && content.startsWith('data:image/png;') ? dataUrlBytes(content) : null
  if (!picture) return null
  const id = randomUUID()
  const path = join(imageDir(store), `${id}.png`)
  const unfinished = `${path}.part`
  try {
    const file = await open(unfinished, 'w', 0o600)
    try {
      await file.writeFile(picture)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(unfinished, path)
    return { id, path }
  } catch (error) {
    console.warn('[clipboard] a picture could not be written ahead:', (error as Error).message)
    await rm(unfinished, { force: true }).catch(() => {})
    return null
  }
}
