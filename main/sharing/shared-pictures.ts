import type { ItemMetadata } from '../../packages/shared/clip.ts'
import { dataUrlBytes } from '../core/pictures.ts'
import { makeImageThumbnailFromNative } from '../capture/files/thumbnails.ts'

/** Each time that the shelf hears of new ones, it loads its page anew, with all of its pictures. */
const TELL_AFTER_MS = 200

type Thumbnail = Pick<ItemMetadata, 'thumbnail' | 'thumbnailError'>

/** Made small here, within this program's limits: few bytes of a hostile picture can fill a page's memory. */
export function createSharedPictures(onMade: () => void) {
  const thumbnails = new Map<string, Thumbnail>()
  let telling: NodeJS.Timeout | undefined

  async function make(picture: string): Promise<void> {
    thumbnails.set(picture, {})
    const bytes = dataUrlBytes(picture)
    const thumbnail = bytes && (await makeImageThumbnailFromNative(bytes).catch(() => null))
    if (!thumbnails.has(picture)) return
    thumbnails.set(picture, thumbnail ? { thumbnail } : { thumbnailError: true })
    telling ??= setTimeout(() => {
      telling = undefined
      onMade()
    }, TELL_AFTER_MS)
  }

  return {
    /** What the clip's metadata says of it; nothing until it is made, soon after which `onMade` is called. */
    thumbnailOf(picture: string): Thumbnail {
      if (!thumbnails.has(picture)) void make(picture)
      return thumbnails.get(picture)!
    },
    clear: () => thumbnails.clear(),
  }
}
