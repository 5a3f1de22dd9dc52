import { setTimeout as wait } from 'node:timers/promises'
import { QUICK_PASTE_SLOT_COUNT } from '../../../packages/shared/quick-paste-accelerators.ts'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { Limiter } from '../../core/limiter.ts'
import { writeToClipboard } from '../../capture/clipboard/write-clipboard.ts'
import { getSettings } from '../../core/settings-store.ts'
import { toListItem } from '../../library/clips/clip-records.ts'
import { StorageSkippedError } from '../../sync/sync-engine.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { makeClipLocal } from './local-clip.ts'
import { overlayLog } from '../../core/overlay-log.ts'
import type { ForegroundPaste } from '../../services/shell-services.ts'
import { PASTE_AFTER_HIDE_MS } from '../../services/shell-services.ts'

const PASTE_AFTER_SHORTCUT_MS = 200
/** How long the program in front may take to fetch what it was told to paste. */
const FETCH_MS = 150

export type ForegroundPasteDeps = Pick<
  CoreServices,
  'events' | 'library' | 'clipboard' | 'syncEngine' | 'overlay' | 'pasteAutomation' | 'currentClip' | 'noteLocalCopy'
>

export function createForegroundPaste(deps: ForegroundPasteDeps): ForegroundPaste {
  const { events, library, clipboard, syncEngine, overlay, pasteAutomation, currentClip } = deps
  let visibleOrder: string[] = []
  /** Keys pressed in a row: a clip written before the last one was fetched would be pasted in its place. */
  const turns = new Limiter(1)

  async function finishShortcutPaste(): Promise<void> {
    const isShown = overlay.isOverlayVisible()
    if (isShown) overlay.hideOverlay()
    await wait(isShown ? PASTE_AFTER_HIDE_MS : PASTE_AFTER_SHORTCUT_MS)
    await pasteAutomation.simulatePaste()
    await wait(FETCH_MS)
  }

  async function pasteItemToForeground(
    item: ClipboardItem,
    { bumpToFront = true, autoPaste = true },
  ): Promise<boolean> {
    const { pasteWithoutFormatting, quickPasteAutoPaste } = getSettings()
    let clip: ClipboardItem
    try {
      clip = await makeClipLocal(deps, item)
      const written = await writeToClipboard(clipboard, clip, { plainTextOnly: pasteWithoutFormatting })
      if (!written) throw new Error('it holds nothing that can be pasted')
    } catch (error) {
      const what = error instanceof StorageSkippedError ? 'materialization skipped:' : 'materialization failed:'
      console.warn(`[paste-item] ${what}`, (error as Error).message)
      return false
    }
    if (bumpToFront) {
      clip = library.bumpItem(clip.id) ?? clip
      events.toOverlay('clipboard:new', toListItem(clip))
    }
    deps.noteLocalCopy()
    void syncEngine.publishCopyEvent(clip)
    currentClip.setCurrentClipboardId(clip.id)
    if (autoPaste && quickPasteAutoPaste !== false) await finishShortcutPaste()
    return true
  }

  async function pasteItemById(id: string, options = {}): Promise<boolean> {
    const item = library.isTrashed(id) ? null : library.getItem(id)
    return item ? turns.run(() => pasteItemToForeground(item, options)) : false
  }

  /** What the user sees in the shelf counts; before it was ever shown, the newest clips do. */
  function resolveQuickPasteItem(slot: number): ClipboardItem | null {
    if (!Number.isInteger(slot) || slot < 1 || slot > QUICK_PASTE_SLOT_COUNT) return null
    const seen = visibleOrder[slot - 1]
    const clip = seen && !library.isTrashed(seen) ? library.getItem(seen) : null
    return clip ?? library.getQuickPasteItems(getSettings().quickPasteSource, slot)[slot - 1] ?? null
  }

  return {
    pasteItemById,
    async performQuickPaste(slot) {
      if (!getSettings().quickPasteEnabled) return false
      const item = resolveQuickPasteItem(slot)
      overlayLog(`quick-paste slot ${slot}: ${item ? `id=${item.id}` : 'no item'}`)
      // The order stays, so that the keys go on pointing at the same clips.
      return item ? turns.run(() => pasteItemToForeground(item, { bumpToFront: false })) : false
    },
    setQuickPasteVisibleOrder(ids) {
      visibleOrder = ids.filter(Boolean).slice(0, QUICK_PASTE_SLOT_COUNT)
    },
    getQuickPasteVisibleOrder: () => [...visibleOrder],
  }
}
