import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { cancelCopy } from '../card/waiting-copy.ts'

interface Place {
  x: number
  y: number
}

/** Opens the menu of a clip, or of the selected clips when it is one of them: at the pointer unless a place is given. */
export function openClipMenu(id: string, place?: Place) {
  cancelCopy()
  const { selectedIds } = useAppStore.getState()
  const isOfSeveral = selectedIds.has(id)
  if (!isOfSeveral) useAppStore.setState({ chosenId: id, selectedIds: new Set() })
  void core().clipboard.showContextMenu(id, isOfSeveral ? [...selectedIds] : [], place)
}

/** For the menu key: the menu of the tab that has the focus, else that of the selected clip, below its header. */
export function openMenuByKey() {
  const tab = document.activeElement?.closest('[role="tab"]')
  if (tab) {
    tab.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
    return
  }
  const selectedId = selectedIdOf(useAppStore.getState())
  const card = document.querySelector('[data-clip-card][aria-current]')?.getBoundingClientRect()
  if (selectedId) openClipMenu(selectedId, card && { x: Math.max(0, card.left) + 12, y: card.top + 44 })
}

/** Web views also send that key's event to whatever lies at some place of the page, such as another clip. */
export function keepOutKeyMenus() {
  const onContextMenu = (event: MouseEvent) => {
    const isByPointer = event.button === 2 || event.ctrlKey
    if (!event.isTrusted || isByPointer) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('contextmenu', onContextMenu, true)
  return () => window.removeEventListener('contextmenu', onContextMenu, true)
}
