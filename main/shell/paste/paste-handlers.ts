import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { formatItem, writeToClipboard } from '../../capture/clipboard/write-clipboard.ts'
import { getSettings } from '../../core/settings-store.ts'
import { StorageSkippedError } from '../../sync/sync-engine.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { PASTE_AFTER_HIDE_MS } from '../../services/shell-services.ts'
import { makeClipLocal } from './local-clip.ts'
import { gatherClips } from './paste-many.ts'
import type { PasteHandlers } from '../../services/shell-services.ts'

export type PasteHandlerDeps = Pick<
  CoreServices,
  | 'desktop'
  | 'library'
  | 'clipboard'
  | 'syncEngine'
  | 'sharing'
  | 'overlay'
  | 'pasteAutomation'
  | 'currentClip'
  | 'noteLocalCopy'
>

export function createPasteHandlers(deps: PasteHandlerDeps): PasteHandlers {
  const { desktop, library, clipboard, syncEngine, sharing, overlay, pasteAutomation, currentClip } = deps
  const find = (id: string): ClipboardItem | null => library.getItem(id) ?? sharing.getItem(id)

  function notifySkip(message: string): void {
    if (desktop.dialogs.noticesSupported)
      void desktop.dialogs.notify({ title: 'Vellumate — file not available', body: message })
  }

  function afterPaste(): void {
    if (!getSettings().closeOverlayOnPaste) return
    overlay.hideOverlay()
    setTimeout(pasteAutomation.simulatePaste, PASTE_AFTER_HIDE_MS)
  }

  function afterCopy(): void {
    if (getSettings().closeOverlayOnCopy) overlay.hideOverlay()
  }

  async function writeOne(id: string, isPlain: boolean, afterwards: () => void): Promise<ClipboardItem | null> {
    const found = find(id)
    if (!found) return null
    let clip: ClipboardItem
    try {
      clip = await makeClipLocal(deps, found)
    } catch (error) {
      if (!(error instanceof StorageSkippedError)) throw error
      notifySkip(error.message)
      return found
    }
    const plainTextOnly = isPlain || getSettings().pasteWithoutFormatting
    const written = await writeToClipboard(clipboard, isPlain ? formatItem(clip, 'plain').item : clip, {
      plainTextOnly,
    })
    if (!written) throw new Error('This clip holds nothing that can be pasted')

    if (!clip.metadata.shared) {
      clip = library.bumpItem(id) ?? clip
      deps.noteLocalCopy()
      void syncEngine.publishCopyEvent(clip)
    }
    currentClip.setCurrentClipboardId(clip.id)
    afterwards()
    return clip
  }

  return {
    handleClipboardPaste: (id) => writeOne(id, false, afterPaste),
    handleClipboardCopy: (id) => writeOne(id, false, afterCopy),
    handleClipboardPastePlain: (id) => writeOne(id, true, afterPaste),
    handleClipboardCopyPlain: (id) => writeOne(id, true, afterCopy),
    async handleClipboardPasteMany(ids, separator = '\n', paste) {
      // Pictures stay in their files: of a large selection they would fill the memory.
      const clips = ids.flatMap((id) => library.getItemsByIds([id])[0] ?? sharing.getItem(id) ?? [])
      const types = clips.map(({ type }) => type).join(', ')
      console.log(`[pasteMany] ${ids.length} selected, ${clips.length} found (${types}), paste=${paste}`)
      if (clips.length === 0) return { ok: false, error: 'No items selected' }
      const answer = await gatherClips({ ...deps, notifySkip }, clips, separator)
      // Several clips as one are none of them.
      if (answer.ok) currentClip.setCurrentClipboardId(null)
      if (answer.ok && paste) afterPaste()
      return answer
    },
  }
}
