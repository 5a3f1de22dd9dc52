import { join } from 'node:path'
import type { Desktop } from '../../../platform/desktop.ts'
import { appFolders } from '../../../platform/folders.ts'
import { serveMediaOverHttp } from '../../bridge/media-route.ts'
import {
  answerClipMedia,
  CLIP_MEDIA_SCHEME,
  installClipMediaProtocol,
  setClipMediaIconHandler,
} from '../../capture/sources/clip-media-scheme.ts'
import { drawnIcon, fetchSiteFavicon } from '../../capture/sources/favicons.ts'
import { createSourceIconStore, handleIconRequest } from '../../capture/sources/source-icon-store.ts'

/** Serves local videos and the icons of applications and sites to the pages. */
export function serveClipMedia({ app, media, dialogs }: Desktop): void {
  installClipMediaProtocol(media)
  // WebKitGTK plays no video from a scheme of ours.
  if (app.info.platform === 'linux') serveMediaOverHttp(CLIP_MEDIA_SCHEME, ({ url }) => answerClipMedia(url))
  const icons = createSourceIconStore({
    cacheDir: join(appFolders().data, 'source-icons'),
    getFileIcon: async (path) => {
      const icon = await dialogs.fileIcon(path)
      return icon ? Buffer.from(icon) : null
    },
    fetchSiteIcon: async (domain) => drawnIcon(await fetchSiteFavicon(domain)),
  })
  setClipMediaIconHandler((url) => handleIconRequest(icons, url))
}
