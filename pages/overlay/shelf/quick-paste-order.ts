import type { QuickPasteSource } from '../../../packages/shared/app-settings.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { QUICK_PASTE_SLOT_COUNT } from '../../../packages/shared/quick-paste-accelerators.ts'
import { mayPasteUnseen } from '../../../packages/shared/unproven-clips.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore, type AppStoreState } from '../../store/app-store.ts'
import { isUnfiltered, isViewShown } from '../clips/shelf-view.ts'

/** The clips under the ten number keys, which paste into whatever is in front: of the kind that the settings choose. */
export const quickPasteIds = (items: readonly ClipboardListItem[], source: QuickPasteSource = 'recent'): string[] =>
  items
    .filter(mayPasteUnseen)
    .filter(({ isPinned, isFavorite }) => ({ recent: true, pinned: isPinned, favorites: isFavorite })[source])
    .slice(0, QUICK_PASTE_SLOT_COUNT)
    .map(({ id }) => id)

/**
 * Tells the core the clips of the first ten cards, so that slot n on a card pastes that card. While the shelf is hidden,
 * the cards count with which it opens next. Where these are not there yet, as after a search, the core chooses the newest
 * clips.
 */
export function followQuickPasteOrder(): () => void {
  let sent: string | null = ''

  function send(ids: string[]) {
    const order = ids.join('\n')
    if (order !== sent) core().quickPaste.syncVisibleOrder(ids)
    sent = order
  }
  function follow(state: AppStoreState) {
    const { settings, items, hasNewer, isOverlayVisible, searchQuery } = state
    if (!settings?.quickPasteEnabled) {
      sent = null
      return
    }
    const ids = quickPasteIds(items, settings.quickPasteSource)
    // The first of the loaded clips may lie far behind the first card.
    const areFirst = !hasNewer && isViewShown(state)
    if (isOverlayVisible) return areFirst ? send(ids) : undefined
    const areNewest = isUnfiltered(state) && settings.quickPasteSource === 'recent'
    const stay = areFirst && searchQuery === '' && (areNewest || ids.join('\n') === sent)
    send(stay ? ids : [])
  }

  follow(useAppStore.getState())
  return useAppStore.subscribe(follow)
}
