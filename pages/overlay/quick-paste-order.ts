import { QUICK_PASTE_SLOT_COUNT } from '../../packages/shared/quick-paste-accelerators.ts'
import { core } from '../bridge/vellumate.ts'
import { useAppStore } from '../store/app-store.ts'

/**
 * Tells the core the clips of the first ten cards, so that slot n on a card pastes that card. The order counts on while
 * the shelf is hidden, until a copy changes it: then the core's own choice, the newest clips, is what people mean.
 */
export function followQuickPasteOrder(): () => void {
  let sent: string | null = ''
  function follow() {
    const { settings, items, isOverlayVisible } = useAppStore.getState()
    if (!settings?.quickPasteEnabled) {
      sent = null
      return
    }
    const ids = items.slice(0, QUICK_PASTE_SLOT_COUNT).map((item) => item.id)
    const order = ids.join('\n')
    if (order === sent || (sent === '' && !isOverlayVisible)) return
    sent = isOverlayVisible ? order : ''
    core().quickPaste.syncVisibleOrder(isOverlayVisible ? ids : [])
  }
  follow()
  return useAppStore.subscribe(follow)
}
