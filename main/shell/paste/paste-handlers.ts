import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { writeToClipboard } from '../../capture/clipboard/write-clipboard.ts'
import { getSettings } from '../../core/settings-store.ts'
import { StorageSkippedError } from '../../cloud/sync-errors.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { pasteClip, pasteFromShelf, type PasteDeps } from './paste-clip.ts'
import { gatherClips } from './several-clips.ts'

type PasteHandlerDeps = PasteDeps & Pick<CoreServices, 'desktop' | 'sharing'>

export type PasteHandlers = ReturnType<typeof createPasteHandlers>

/** What the shelf's paste and copy requests do. */
export function createPasteHandlers(deps: PasteHandlerDeps) {
  const { desktop, library, clipboard, sharing, overlay, currentClip } = deps
  const find = (id: string): ClipboardItem | null => library.getItem(id) ?? sharing.getItem(id)

  function notifySkip(message: string): void {
    if (desktop.dialogs.noticesSupported)
      void desktop.dialogs.notify({ title: 'Vellumate — file not available', body: message })
  }

  const afterPaste = () => pasteFromShelf(deps)

  function afterCopy(): void {
    if (getSettings().closeOverlayOnCopy) overlay.hideOverlay()
  }

  async function writeOne(id: string, isPlain: boolean, afterwards: () => void): Promise<ClipboardItem | null> {
    const found = find(id)
    if (!found) return null
    try {
      const clip = await pasteClip(deps, found, { isPlain, tell: notifySkip })
      afterwards()
      return clip
    } catch (error) {
      // The shelf says it too: an answer would read as success there.
      if (error instanceof StorageSkippedError) notifySkip(error.message)
      throw error
    }
  }

  return {
    handleClipboardPaste: (id: string) => writeOne(id, false, afterPaste),
    handleClipboardCopy: (id: string) => writeOne(id, false, afterCopy),
    handleClipboardPastePlain: (id: string) => writeOne(id, true, afterPaste),
    handleClipboardCopyPlain: (id: string) => writeOne(id, true, afterCopy),
    async handleClipboardPasteMany(
      ids: readonly string[],
      separator = '\n',
      paste: boolean,
    ): Promise<IpcResult<{ text: string; count: number }>> {
      // Pictures stay in their files: of a large selection they would fill the memory.
      const clips = ids.flatMap((id) => library.getItemsByIds([id])[0] ?? sharing.getItem(id) ?? [])
      const types = clips.map(({ type }) => type).join(', ')
      console.log(`[pasteMany] ${ids.length} selected, ${clips.length} found (${types}), paste=${paste}`)
      if (clips.length === 0) return { ok: false, error: 'No items selected' }
      for (const clip of clips) library.refuseUnreadable(clip)
      const answer = await gatherClips({ ...deps, notifySkip }, clips, separator)
      // Several clips as one are none of them.
      if (answer.ok) currentClip.setCurrentClipboardId(null)
      if (answer.ok && paste) afterPaste()
      return answer
    },
    /** Puts a text that is no clip on the clipboard and, where asked, pastes it as the shelf's other pastes. */
    async handleTextPaste(content: string, paste: boolean): Promise<void> {
      const { pasteWithoutFormatting } = getSettings()
      await writeToClipboard(clipboard, { type: 'text', content }, { plainTextOnly: pasteWithoutFormatting })
      // The clipboard no longer holds a clip of the shelf.
      currentClip.setCurrentClipboardId(null)
      if (paste) afterPaste()
    },
  }
}
