import type { ClipboardItem, ClipFlag } from '../../packages/shared/clip.ts'
import { isSharedClipItem } from '../../packages/shared/cloud-clips.ts'
import {
  getForegroundSourceAsync,
  getLastExternalSource,
  isOwnAppSource,
} from '../capture/sources/foreground-source.ts'
import { formatItem, writeToClipboard } from '../capture/clipboard/write-clipboard.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'
import { createSearchHandler } from './search-handler.ts'

export function clipHandlers(services: CoreServices) {
  const { desktop, library, sharing, syncEngine, clipboard, monitor, currentClip, pasteHandlers, events, tray } =
    services
  const find = (id: string): ClipboardItem | null => library.getItem(id) ?? sharing.getItem(id)

  const changed = (clip: ClipboardItem | null) => {
    if (clip) tray.refreshTrayMenu()
    return clip
  }
  const flagged = (flag: ClipFlag, clip: ClipboardItem | null) => {
    if (clip) void syncEngine.pushItem(clip, { flags: [flag] })
    return changed(clip)
  }

  return {
    'clipboard:countActive': () => library.countActiveItems(),
    'clipboard:search': createSearchHandler(services),
    // The library searches fast enough without preparation.
    'clipboard:prewarmSearch': () => true,
    'clipboard:get': (_asking, id) => find(id),
    'clipboard:getCurrent': () => currentClip.getCurrentClipboardId(),
    'clipboard:resolveImage': async (_asking, id) => {
      const clip = find(id)
      // A picture of others that could not be made small is not drawn at all.
      if (!clip || (isSharedClipItem(clip) && !clip.metadata.thumbnail)) return null
      return clip.type === 'image' && clip.metadata.storagePath ? syncEngine.resolveFullResImage(clip) : clip.content
    },
    'clipboard:keepCurrent': () => monitor.keepCurrent(),

    'clipboard:toggleFavorite': (_asking, id) => flagged('isFavorite', library.toggleFavorite(id)),
    'clipboard:togglePin': (_asking, id) => flagged('isPinned', library.togglePin(id)),
    'clipboard:toggleSensitive': (_asking, id) => {
      const clip = library.toggleSensitive(id)
      if (clip) void syncEngine.patchItemMetadata(clip, { force: true })
      return changed(clip)
    },
    'clipboard:duplicate': async (_asking, id) => {
      const clip = library.getItem(id)
      // The copy must not need what the cloud keeps for the first clip: that one may be deleted for good.
      if (clip?.type === 'image') await syncEngine.resolveFullResImage(clip)
      if (clip?.type === 'file')
        await syncEngine
          .materializeFileClip(clip)
          .catch((error: Error) => console.warn('[clipboard] duplicated without its files:', error.message))
      const copy = library.duplicateItem(id)
      if (copy && clip) {
        monitor
          .keepDuplicatedFiles(copy, clip)
          .catch((error: Error) => console.warn('[clipboard] a duplicate has no files of its own:', error.message))
        syncEngine.noteCopy(copy)
        void syncEngine.pushItem(copy)
      }
      return changed(copy)
    },

    'clipboard:paste': (_asking, id) => pasteHandlers.handleClipboardPaste(id),
    'clipboard:pastePlain': (_asking, id) => pasteHandlers.handleClipboardPastePlain(id),
    'clipboard:copy': (_asking, id) => pasteHandlers.handleClipboardCopy(id),
    'clipboard:copyPlain': (_asking, id) => pasteHandlers.handleClipboardCopyPlain(id),
    'clipboard:pasteMany': (_asking, ids, separator, paste) =>
      pasteHandlers.handleClipboardPasteMany(ids, separator, paste),
    'clipboard:format': async (_asking, id, action) => {
      const clip = find(id)
      if (!clip) return { ok: false, error: 'Item not found' }
      library.refuseUnreadable(clip)
      const { item, text } = formatItem(clip, action)
      // Pictures and files have none, and the clipboard must not be emptied for it.
      if (!text) return { ok: false, error: 'This clip has no text to format' }
      await writeToClipboard(clipboard, item)
      currentClip.setCurrentClipboardId(id)
      return { ok: true, text }
    },

    'clipboard:devices': () => library.getDeviceFacets(),
    'clipboard:sourceApps': () => library.getSourceAppFacets(),
    'clipboard:websiteFacets': () => library.getWebsiteFacets(),
    'clipboard:retryTransfer': async (_asking, id) => {
      const answer = await syncEngine.retryFileTransfer(id)
      const clip = library.getListItem(id)
      if (clip) events.toOverlay('clipboard:updated', clip)
      return answer
    },

    'source:currentApp': async () => {
      const self = { name: 'Vellumate', execPath: desktop.app.info.execPath }
      const front = await getForegroundSourceAsync(self, clipboard.tools)
      const source = isOwnAppSource(front, self) ? getLastExternalSource() : front
      return { appName: source?.appName ?? null, appIcon: source?.appIcon ?? null }
    },
  } satisfies Partial<RequestHandlers>
}
