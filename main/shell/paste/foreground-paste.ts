import { isSharedClipItem } from '../../../packages/shared/cloud-clips.ts'
import { toListItem } from '../../../packages/shared/list-item.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { QUICK_PASTE_SLOT_COUNT } from '../../../packages/shared/quick-paste-accelerators.ts'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { Limiter } from '../../core/limiter.ts'
import { getSettings } from '../../core/settings-store.ts'
import { overlayLog } from '../../core/overlay-log.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { pasteClip, pressPaste, type PasteDeps } from './paste-clip.ts'

/** How long the program in front may take to fetch what it was told to paste. */
const FETCH_MS = 150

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
  /** Keys pressed in a row: a clip written before the last one was fetched would be pasted in its place. */
  const turns = new Limiter(1)

  /** Of the library or shared by others; null for one that was deleted. */
  const find = (id: string): ClipboardItem | null =>
    library.isTrashed(id) ? null : (library.getItem(id) ?? sharing.getItem(id))

  async function pasteToForeground(
    item: ClipboardItem,
    { bumpToFront = true, autoPaste = true, askedAt }: ForegroundPasteOptions & { askedAt: number },
  ): Promise<boolean> {
    if (deps.pasteAutomation.isOutdated(askedAt)) return false
    try {
      const clip = await pasteClip(deps, item, {
        bumpToFront,
        tell: (message) => tell('file not available', message),
      })
      if (bumpToFront && !isSharedClipItem(clip)) events.toOverlay('clipboard:new', toListItem(clip))
    } catch (error) {
      const { message } = error as Error
      console.warn('[paste-item] nothing was pasted:', message)
      tell('nothing was pasted', message)
      return false
    }
    if (autoPaste && getSettings().quickPasteAutoPaste !== false) {
      await pressPaste(deps)
      await wait(FETCH_MS)
    }
    return true
  }

  /** One paste at a time, in the order of asking; true once the clip was pasted. */
  async function pasteItemById(
    id: string,
    { askedAt = Date.now(), ...options }: ForegroundPasteOptions = {},
  ): Promise<boolean> {
    const item = find(id)
    return item ? turns.run(() => pasteToForeground(item, { ...options, askedAt })) : false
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
    async performQuickPaste(slot: number): Promise<boolean> {
      if (!getSettings().quickPasteEnabled) return false
      const item = resolveQuickPasteItem(slot)
      overlayLog(`quick-paste slot ${slot}: ${item ? `id=${item.id}` : 'no item'}`)
      // The order stays, so that the keys go on pointing at the same clips.
      const askedAt = Date.now()
      return item ? turns.run(() => pasteToForeground(item, { bumpToFront: false, askedAt })) : false
    },
    setQuickPasteVisibleOrder(ids: readonly string[]) {
      visibleOrder = ids.filter(Boolean).slice(0, QUICK_PASTE_SLOT_COUNT)
    },
    getQuickPasteVisibleOrder: () => [...visibleOrder],
  }
}
