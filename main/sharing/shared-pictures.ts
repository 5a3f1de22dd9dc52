import type { ItemMetadata } from '../../packages/shared/clip.ts'
import { dataUrlBytes } from '../core/pictures.ts'
import { makeImageThumbnailFromNative } from '../capture/files/thumbnails.ts'

type Thumbnail = Pick<ItemMetadata, 'thumbnail' | 'thumbnailError'>

/** Made small here, within this program's limits: few bytes of a hostile picture can fill a page's memory. */
export function createSharedPictures(onMade: () => void) {
  const thumbnails = new Map<string, Thumbnail>()

  async function make(picture: string): Promise<void> {
    thumbnails.set(picture, {})
    const bytes = dataUrlBytes(picture)
    const thumbnail = bytes && (await makeImageThumbnailFromNative(bytes).catch(() => null))
    if (!thumbnails.has(picture)) return
    thumbnails.set(picture, thumbnail ? { thumbnail } : { thumbnailError: true })
    onMade()
  }

  return {
    /** What the clip's metadata says of it; nothing until it is made, when `onMade` is called. */
    thumbnailOf(picture: string): Thumbnail {
      if (!thumbnails.has(picture)) void make(picture)
      return thumbnails.get(picture)!
    },
    clear: () => thumbnails.clear(),
  }
}
