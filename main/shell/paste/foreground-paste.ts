import { isSharedClipItem } from '../../../packages/shared/cloud-clips.ts'
import { toListItem } from '../../../packages/shared/list-item.ts'
import { QUICK_PASTE_SLOT_COUNT } from '../../../packages/shared/quick-paste-accelerators.ts'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { getSettings } from '../../core/settings-store.ts'
import { overlayLog } from '../../core/overlay-log.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { pasteClip, pasteInTurn, type PasteDeps } from './paste-clip.ts'

interface ForegroundPasteOptions {
  bumpToFront?: boolean
  autoPaste?: boolean
  /** When the user pressed the key, where that was earlier. */
  askedAt?: number
}

export type ForegroundPaste = ReturnType<typeof createForegroundPaste>

/** Pastes that need no shelf: the ten quick-paste keys, the queue, the tray's clips. */
export function createForegroundPaste(deps: PasteDeps & Pick<CoreServices, 'desktop' | 'events' | 'sharing'>) {
  const { events, library, sharing } = deps
  const { dialogs } = deps.desktop
  const tell = (title: string, body: string) => {
    if (dialogs.noticesSupported) void dialogs.notify({ title: `Vellumate — ${title}`, body })
  }
  let visibleOrder: string[] = []

  /** Of the library or shared by others; null for one that was deleted. */
  const find = (id: string): ClipboardItem | null =>
    library.isTrashed(id) ? null : (library.getItem(id) ?? sharing.getItem(id))

  /** True once the clip is on the clipboard, from where the keys bring it to the program in front. */
  async function pasteToForeground(
    item: ClipboardItem,
    { bumpToFront = true, autoPaste = true, askedAt }: ForegroundPasteOptions = {},
  ): Promise<boolean> {
    const tellMissing = (message: string) => tell('file not available', message)
    try {
      const clip = await pasteInTurn(deps, {
        write: () => pasteClip(deps, item, { bumpToFront, tell: tellMissing }),
        pastes: () => autoPaste && getSettings().quickPasteAutoPaste !== false,
        askedAt,
      })
      if (clip && bumpToFront && !isSharedClipItem(clip)) events.toOverlay('clipboard:new', toListItem(clip))
      return clip !== null
    } catch (error) {
      const { message } = error as Error
      console.warn('[paste-item] nothing was pasted:', message)
      tell('nothing was pasted', message)
      return false
    }
  }

  async function pasteItemById(id: string, options?: ForegroundPasteOptions): Promise<boolean> {
    const item = find(id)
    return item ? pasteToForeground(item, options) : false
  }

  /** What the user sees in the shelf counts; before it was ever shown, the newest clips do. */
  function resolveQuickPasteItem(slot: number): ClipboardItem | null {
    if (!Number.isInteger(slot) || slot < 1 || slot > QUICK_PASTE_SLOT_COUNT) return null
    const seen = visibleOrder[slot - 1]
    return (
      (seen ? find(seen) : null) ?? library.getQuickPasteItems(getSettings().quickPasteSource, slot)[slot - 1] ?? null
    )
  }

  return {
    pasteItemById,
    isDeleted: (id: string) => library.isTrashed(id),
    /** What others shared comes a while after the start of the program: it is asked for when it is to be pasted. */
    isThere: (id: string) => library.isLive(id) || sharing.getItem(id) !== null,
    async performQuickPaste(slot: number): Promise<boolean> {
      if (!getSettings().quickPasteEnabled) return false
      const item = resolveQuickPasteItem(slot)
      overlayLog(`quick-paste slot ${slot}: ${item ? `id=${item.id}` : 'no item'}`)
      // The order stays, so that the keys go on pointing at the same clips.
      return item ? pasteToForeground(item, { bumpToFront: false }) : false
    },
    setQuickPasteVisibleOrder(ids: readonly string[]) {
      visibleOrder = ids.filter(Boolean).slice(0, QUICK_PASTE_SLOT_COUNT)
    },
    getQuickPasteVisibleOrder: () => [...visibleOrder],
  }
}
