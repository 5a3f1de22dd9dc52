import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { writeToClipboard } from '../../capture/clipboard/write-clipboard.ts'
import { getSettings } from '../../core/settings-store.ts'
import { StorageSkippedError } from '../../cloud/sync-errors.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { pasteClip, pasteInTurn, type PasteDeps } from './paste-clip.ts'
import { gatherClips } from './several-clips.ts'

type PasteHandlerDeps = PasteDeps & Pick<CoreServices, 'desktop' | 'sharing'>

type WrittenClips = { text: string; count: number }
const TOO_LATE: IpcResult<WrittenClips> = { ok: false, error: 'The clips were not pasted' }

export type PasteHandlers = ReturnType<typeof createPasteHandlers>

/** What the shelf's paste and copy requests do. */
export function createPasteHandlers(deps: PasteHandlerDeps) {
  const { desktop, library, clipboard, sharing, overlay, currentClip } = deps
  const find = (id: string): ClipboardItem | null => library.getItem(id) ?? sharing.getItem(id)

  function notifySkip(message: string): void {
    if (desktop.dialogs.noticesSupported)
      void desktop.dialogs.notify({ title: 'Vellumate — file not available', body: message })
  }

  async function writeOne(id: string, isPlain: boolean): Promise<ClipboardItem | null> {
    const found = find(id)
    if (!found) return null
    try {
      return await pasteClip(deps, found, { isPlain, tell: notifySkip })
    } catch (error) {
      // The shelf says it too: an answer would read as success there.
      if (error instanceof StorageSkippedError) notifySkip(error.message)
      throw error
    }
  }

  /** With "close after paste" off, the user pastes by hand. */
  const pasteFromShelf = <Written>(write: () => Promise<Written>, isWritten: (written: Written) => boolean) =>
    pasteInTurn(deps, { write, pastes: (written) => isWritten(written) && getSettings().closeOverlayOnPaste })

  const pasteOne = (id: string, isPlain: boolean) => pasteFromShelf(() => writeOne(id, isPlain), Boolean)
  async function copyOne(id: string, isPlain: boolean): Promise<ClipboardItem | null> {
    const clip = await writeOne(id, isPlain)
    if (clip && getSettings().closeOverlayOnCopy) overlay.hideOverlay()
    return clip
  }

  async function writeMany(ids: readonly string[], separator: string): Promise<IpcResult<WrittenClips>> {
    // Pictures stay in their files: of a large selection they would fill the memory.
    const clips = ids.flatMap((id) => library.getItemsByIds([id])[0] ?? sharing.getItem(id) ?? [])
    const types = clips.map(({ type }) => type).join(', ')
    console.log(`[pasteMany] ${ids.length} selected, ${clips.length} found (${types})`)
    if (clips.length === 0) return { ok: false, error: 'No items selected' }
    for (const clip of clips) library.refuseUnreadable(clip)
    const answer = await gatherClips({ ...deps, notifySkip }, clips, separator)
    // Several clips as one are none of them.
    if (answer.ok) currentClip.setCurrentClipboardId(null)
    return answer
  }

  async function writeText(content: string): Promise<void> {
    const { pasteWithoutFormatting } = getSettings()
    await writeToClipboard(clipboard, { type: 'text', content }, { plainTextOnly: pasteWithoutFormatting })
    // The clipboard no longer holds a clip of the shelf.
    currentClip.setCurrentClipboardId(null)
  }

  return {
    handleClipboardPaste: (id: string) => pasteOne(id, false),
    handleClipboardCopy: (id: string) => copyOne(id, false),
    handleClipboardPastePlain: (id: string) => pasteOne(id, true),
    handleClipboardCopyPlain: (id: string) => copyOne(id, true),
    async handleClipboardPasteMany(ids: readonly string[], separator = '\n', paste: boolean) {
      const write = () => writeMany(ids, separator)
      return (paste ? await pasteFromShelf(write, ({ ok }) => ok) : await write()) ?? TOO_LATE
    },
    /** Puts a text that is no clip on the clipboard and, where asked, pastes it as the shelf's other pastes. */
    async handleTextPaste(content: string, paste: boolean): Promise<void> {
      const write = () => writeText(content)
      await (paste ? pasteFromShelf(write, () => true) : write())
    },
  }
}
