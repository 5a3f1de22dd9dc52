import { useState, type DragEvent } from 'react'
import { collectionAcceptsClipDrop } from '../../../packages/shared/shelf-rules.ts'
import type { Collection } from '../../../packages/shared/search-filters.ts'
import { useAppStore } from '../../store/app-store.ts'
import { isClipDrag, readClipDragIds } from '../card/clip-drag.ts'
import { addToCollection, reorderCollections } from './collection-commands.ts'
import { moveTo, orderWithHidden } from './tab-order.ts'

const tabAt = ({ target }: DragEvent) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-slide]') : null

/** Whether the pointer has passed the middle of a tab: had it not, the tab would at once be under it again. */
function hasPassedMiddle(event: DragEvent, row: HTMLElement, tab: HTMLElement, isAhead: boolean): boolean {
  // Where the tab belongs, not where it is seen while it slides.
  const pointer = event.clientX - row.getBoundingClientRect().left + row.scrollLeft
  const middle = tab.offsetLeft + tab.offsetWidth / 2
  return isAhead ? pointer >= middle : pointer <= middle
}

/** Dragging tabs along their row, and clips onto tabs. */
export function useTabDrag(collections: readonly Collection[]) {
  const visible = collections.filter(({ enabled }) => enabled)
  const [drag, setDrag] = useState<{ id: string; order: string[] } | null>(null)
  const [clipTarget, setClipTarget] = useState<string | null>(null)
  const tabs = drag ? drag.order.flatMap((id) => visible.find((collection) => collection.id === id) ?? []) : visible

  function commit() {
    if (!drag) return
    setDrag(null)
    if (drag.order.join() !== visible.map(({ id }) => id).join()) {
      void reorderCollections(orderWithHidden(useAppStore.getState().collections, drag.order))
    }
  }

  const rowHandlers = {
    onDragStart(event: DragEvent) {
      const id = tabAt(event)?.dataset.slide
      if (!id) return
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', id)
      setDrag({ id, order: visible.map((collection) => collection.id) })
    },
    onDragOver(event: DragEvent<HTMLElement>) {
      const tab = tabAt(event)
      const overId = tab?.dataset.slide
      if (isClipDrag(event.dataTransfer)) {
        const over = visible.find(({ id }) => id === overId)
        const accepts = over !== undefined && collectionAcceptsClipDrop(over)
        setClipTarget(accepts ? over.id : null)
        if (!accepts) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'copy'
        return
      }
      if (!drag) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'move'
      if (!tab || !overId || overId === drag.id) return
      const isAhead = drag.order.indexOf(overId) > drag.order.indexOf(drag.id)
      if (!hasPassedMiddle(event, event.currentTarget, tab, isAhead)) return
      setDrag({ id: drag.id, order: moveTo(drag.order, drag.id, overId) })
    },
    onDragLeave(event: DragEvent<HTMLElement>) {
      const to = event.relatedTarget
      if (!(to instanceof Node) || !event.currentTarget.contains(to)) setClipTarget(null)
    },
    onDrop(event: DragEvent) {
      const clipIds = readClipDragIds(event.dataTransfer)
      setClipTarget(null)
      if (clipIds === null) {
        if (drag) event.preventDefault()
        commit()
        return
      }
      event.preventDefault()
      const over = visible.find(({ id }) => id === tabAt(event)?.dataset.slide)
      if (!over) return
      if (collectionAcceptsClipDrop(over)) void addToCollection(over.id, clipIds)
      else {
        useAppStore.getState().setToast({
          message: 'Drop on a custom collection tab — All / Favorites / smart lists are rule-based.',
          durationMs: 4000,
        })
      }
    },
    onDragEnd(event: DragEvent) {
      setClipTarget(null)
      if (event.dataTransfer.dropEffect === 'none') setDrag(null)
      else commit()
    },
  }

  return { tabs, draggedId: drag?.id ?? null, clipTarget, rowHandlers }
}
