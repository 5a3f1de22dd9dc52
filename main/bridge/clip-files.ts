/** What can be done with a clip's media and files: look at them, play them, open, save and drag them. */
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { clipLinkUrl, isVideoFileClip } from '../../packages/shared/clip-media.ts'
import { safeExternalUrl } from '../../packages/shared/external-urls.ts'
import { buildFileDownloadPrompt } from '../../packages/shared/file-display.ts'
import type { ResolvedMedia } from '../../packages/shared/vellumate-api.ts'
import {
  extractYoutubeVideoId,
  youtubeHoverEmbedUrl,
  youtubePreviewEmbedUrl,
} from '../../packages/shared/youtube-links.ts'
import { appFolders } from '../../platform/folders.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import { clipMediaUrlFor, localVideoPathExists, rememberClipMediaPath } from '../capture/sources/clip-media-scheme.ts'
import { isImageFilePath, storedPaths } from '../capture/files/file-clips.ts'
import { filesThere } from '../capture/files/paths-on-disk.ts'
import { imageClipToTempFile } from '../capture/clipboard/clip-pictures.ts'
import { letChange } from '../core/kept-files.ts'
import { encodePng } from '../core/pictures.ts'
import type { CoreServices } from '../services/core-services.ts'
import { attempt } from './attempt.ts'
import type { MessageHandlers, RequestHandlers } from './bridge-transport.ts'
import { isProgramFile } from './program-files.ts'
import { copyAs, copyInto } from './safe-copies.ts'

const DRAG_ICON_PX = 64

/** A folder's copy has to be unpacked. */
const QUICK_FOLDER_BYTES = 20_000_000

/** Whether all files of a clip can be had in a moment, also when their originals are gone. */
function isKeptAtHand(clip: ClipboardItem): boolean {
  const { localAssets } = clip.metadata
  if (!Array.isArray(localAssets) || localAssets.length < Math.max(1, storedPaths(clip).length)) return false
  return localAssets.every(({ kind, logicalSize }) => kind === 'file' || logicalSize <= QUICK_FOLDER_BYTES)
}

const isPath = (value: unknown): value is string => typeof value === 'string' && value !== ''

function checkOpened(problem: string): void {
  if (problem) throw new Error(problem)
}

async function dragIcon(path: string): Promise<Uint8Array | undefined> {
  const picture = isImageFilePath(path) ? await readFile(path).catch(() => null) : null
  const icon = picture && (await encodePng(picture, DRAG_ICON_PX))
  if (icon) return icon.bytes
  const own = await readFile(join(appFolders().resources, 'icon.svg')).catch(() => null)
  return (own && (await encodePng(own, DRAG_ICON_PX)))?.bytes
}

type FileServices = Pick<CoreServices, 'desktop' | 'library' | 'sharing' | 'syncEngine' | 'overlay'>

export function clipFileHandlers({ desktop, library, sharing, syncEngine, overlay }: FileServices) {
  const { dialogs, drag } = desktop
  const find = (id: string): ClipboardItem | null => library.getItem(id) ?? sharing.getItem(id)
  const overlayWindow = () => overlay.getOverlayWindow() ?? undefined

  /** The one file that stands for a clip, fetched when it is elsewhere. */
  async function mainFile(clip: ClipboardItem): Promise<string | null> {
    if (clip.type === 'image') return imageClipToTempFile(clip)
    return clip.type === 'file' ? ((await syncEngine.materializeFileClip(clip))[0] ?? null) : null
  }

  /** The same to be opened in another program. */
  async function fileToOpen(clip: ClipboardItem): Promise<string | null> {
    const path = await mainFile(clip)
    if (path) await letChange(path, false)
    return path
  }

  function found(id: string): ClipboardItem {
    const clip = find(id)
    if (!clip) throw new Error('Clip not found')
    return clip
  }

  async function playableFile(clip: ClipboardItem, mayFetch: boolean): Promise<string | null> {
    const local = await localVideoPathExists(clip)
    if (local || !mayFetch) return local
    const paths = await syncEngine.materializeFileClip(clip).catch((error: Error) => {
      console.warn('[clip-media] a video could not be fetched:', error.message)
      return []
    })
    return paths[0] ?? null
  }

  async function resolveMedia(id: string, isPreview: boolean): Promise<ResolvedMedia | null> {
    const [clip] = library.getItemsByIds([id])
    if (!clip || clip.metadata.sensitive) return null
    const video = extractYoutubeVideoId(clipLinkUrl(clip))
    if (video) return { kind: 'youtube', url: isPreview ? youtubePreviewEmbedUrl(video) : youtubeHoverEmbedUrl(video) }
    const file = isVideoFileClip(clip) ? await playableFile(clip, isPreview) : null
    if (!file) return null
    rememberClipMediaPath(id, file)
    return { kind: 'file', url: clipMediaUrlFor(id) }
  }

  async function confirmDownload({ metadata }: ClipboardItem): Promise<boolean> {
    const { title, message } = buildFileDownloadPrompt(metadata)
    const buttons = ['Cancel', 'Download']
    return (
      (await dialogs.messageBox(
        { type: 'question', title, message, buttons, default: 1, cancel: 0 },
        overlayWindow(),
      )) === 1
    )
  }

  /** Undefined when the user thinks better of it. */
  async function saveFiles(paths: readonly string[], isDecided: boolean): Promise<string | undefined> {
    const { downloads } = appFolders()
    const [only] = paths
    if (only && paths.length === 1) {
      if (isDecided) {
        const saved = await copyInto(only, downloads)
        console.log('[download] saved', basename(only), saved)
        return saved
      }
      const dialog = { title: 'Download File', defaultPath: join(downloads, basename(only)) }
      const path = await dialogs.saveFile(dialog, overlayWindow())
      return path && copyAs(only, path)
    }
    const folder = await dialogs.pickFolder(
      { title: `Download ${paths.length} files`, button: 'Save here', defaultPath: downloads, canCreate: true },
      overlayWindow(),
    )
    if (folder) for (const path of paths) await copyInto(path, folder)
    return folder
  }

  /** Only what is here already: the button is down, and nobody holds it through a download. */
  async function filesToDrag(ids: readonly string[]): Promise<string[]> {
    const paths: string[] = []
    for (const clip of ids.map(find)) {
      if (clip?.type === 'image') {
        const picture = await imageClipToTempFile(clip)
        if (picture) paths.push(picture)
      } else if (clip?.type === 'file') {
        const { paths: listed } = clip.metadata
        const kept = isKeptAtHand(clip) ? await syncEngine.materializeFileClip(clip).catch(() => null) : null
        paths.push(...(kept ?? [...(Array.isArray(listed) ? listed.filter(isPath) : []), ...storedPaths(clip)]))
      }
    }
    return filesThere([...new Set(paths)])
  }

  async function startDrag(asking: DesktopWindow, ids: readonly string[]): Promise<void> {
    const paths = await filesToDrag(ids)
    if (paths[0]) await drag.startFileDrag(asking, paths, await dragIcon(paths[0]))
  }

  const requests = {
    'clipboard:quickLook': (_asking, id) =>
      attempt('Preview failed', async () => {
        const path = await fileToOpen(found(id))
        if (!path) throw new Error('Nothing to preview')
        // Elsewhere than on macOS a look is the file's application, and looking at a program must not start it.
        if (desktop.app.info.platform !== 'darwin' && (await isProgramFile(path))) await dialogs.reveal(path)
        else checkOpened(await dialogs.quickPreview(path, overlayWindow()))
        // There the look lies over the shelf; elsewhere the shelf would lie over the application.
        if (desktop.app.info.platform !== 'darwin') overlay.hideOverlay()
      }),
    'clipboard:resolveMedia': (_asking, id, mode) => resolveMedia(id, mode === 'preview'),
    'clipboard:openItem': (_asking, id) =>
      attempt('Open failed', async () => {
        const clip = found(id)
        if (clip.type === 'url') {
          const url = safeExternalUrl(clip.content)
          if (!url) throw new Error('This link type cannot be opened.')
          await dialogs.openExternal(url)
          overlay.hideOverlay()
          return
        }
        const path = await fileToOpen(clip)
        if (!path) throw new Error('Nothing to open')
        checkOpened(await dialogs.openPath(path))
        overlay.hideOverlay()
      }),
    'clipboard:downloadFile': async (_asking, id, { skipConfirm = false } = {}) => {
      const answer = await attempt('Download failed', async () => {
        const clip = found(id)
        if (clip.type !== 'file') throw new Error('Clip not found')
        if (!skipConfirm && !(await confirmDownload(clip))) throw new Error('cancelled')
        const paths = await syncEngine.materializeFileClip(clip)
        if (paths.length === 0) throw new Error('Nothing to download')
        const path = await saveFiles(paths, skipConfirm)
        if (!path) throw new Error('cancelled')
        return { path }
      })
      if (!answer.ok && answer.error !== 'cancelled') console.warn('[download] failed for clip', id, answer.error)
      return answer
    },
  } satisfies Partial<RequestHandlers>

  const messages = {
    'clipboard:dragStart': (asking, ids) => {
      startDrag(asking, [ids].flat()).catch((error: Error) => console.warn('[ipc] no drag:', error.message))
    },
  } satisfies Partial<MessageHandlers>
  return { requests, messages }
}
