import type { QuickPasteSource } from '../../../packages/shared/app-settings.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { QUICK_PASTE_SLOT_COUNT } from '../../../packages/shared/quick-paste-accelerators.ts'
import { mayPasteUnseen } from '../../../packages/shared/unproven-clips.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'

/** The clips under the ten number keys, which paste into whatever is in front: of the kind that the settings choose. */
export const quickPasteIds = (items: readonly ClipboardListItem[], source: QuickPasteSource = 'recent'): string[] =>
  items
    .filter(mayPasteUnseen)
    .filter(({ isPinned, isFavorite }) => ({ recent: true, pinned: isPinned, favorites: isFavorite })[source])
    .slice(0, QUICK_PASTE_SLOT_COUNT)
    .map(({ id }) => id)

/**
 * Tells the core the clips of the first ten cards, so that slot n on a card pastes that card. The order counts on while
 * the shelf is hidden, but not that of a search, and only until something is copied: then the core's own choice, the
 * newest clips, is what people mean.
 */
export function followQuickPasteOrder(): () => void {
  const { quickPaste, clipboard } = core()
  let sent: string | null = ''

  function send(ids: string[]) {
    sent = ids.join('\n')
    quickPaste.syncVisibleOrder(ids)
  }
  function forget() {
    const { settings, isOverlayVisible } = useAppStore.getState()
    if (settings?.quickPasteEnabled && !isOverlayVisible && sent !== '') send([])
  }
  function follow() {
    const { settings, items, hasNewer, isOverlayVisible, searchQuery } = useAppStore.getState()
    const ids = quickPasteIds(items, settings?.quickPasteSource)
    const isOther = ids.join('\n') !== sent
    if (!settings?.quickPasteEnabled) sent = null
    else if (!isOverlayVisible && (isOther || searchQuery !== '')) forget()
    // The first of the loaded clips may lie far behind the first card.
    else if (isOverlayVisible && isOther && !hasNewer) send(ids)
  }

  follow()
  // A new copy changes nothing on a shelf that shows a search.
  const subscriptions = [useAppStore.subscribe(follow), clipboard.onNew(forget)]
  return () => subscriptions.forEach((unsubscribe) => unsubscribe())
}
