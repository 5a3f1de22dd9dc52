import { useState, type DragEvent } from 'react'
import { collectionAcceptsClipDrop } from '../../../packages/shared/shelf-rules.ts'
import type { Collection } from '../../../packages/shared/search-filters.ts'
import { useAppStore } from '../../store/app-store.ts'
import { isClipDrag, readClipDragIds } from '../card/clip-drag.ts'
import { addToCollection, reorderCollections } from './collection-commands.ts'
import { moveTo, orderWithHidden } from './tab-order.ts'

const tabAt = ({ target }: DragEvent) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-slide]') : null

/**
 * Whether the pointer is far enough over a tab for the dragged one to take its place: so far that it is then under the
 * pointer, or past the middle. Any less, and the two would change places again at once.
 */
function isFarEnough(event: DragEvent, row: HTMLElement, dragged: HTMLElement, tab: HTMLElement): boolean {
  // Where the tabs belong, not where they are seen while they slide.
  const pointer = event.clientX - row.getBoundingClientRect().left + row.scrollLeft - tab.offsetLeft
  const width = tab.offsetWidth
  const reach = Math.max(dragged.offsetWidth, width / 2 + 1)
  return tab.offsetLeft > dragged.offsetLeft ? pointer >= width - reach : pointer <= reach
}

/** A tab carries text, as every drag must; nobody wants that text in the search field. */
function refuseTabElsewhere(row: HTMLElement) {
  const over = new AbortController()
  const refuse = (event: globalThis.DragEvent) => {
    if (event.target instanceof Node && row.contains(event.target)) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  }
  for (const name of ['dragenter', 'dragover'] as const) {
    window.addEventListener(name, refuse, { capture: true, signal: over.signal })
  }
  window.addEventListener('dragend', () => over.abort(), { once: true, capture: true })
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

  function onDragOver(event: DragEvent<HTMLElement>) {
    const row = event.currentTarget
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
    const dragged = row.querySelector<HTMLElement>(`[data-slide="${CSS.escape(drag.id)}"]`)
    if (!tab || !overId || !dragged || dragged === tab || !isFarEnough(event, row, dragged, tab)) return
    setDrag({ id: drag.id, order: moveTo(drag.order, drag.id, overId) })
  }

  const rowHandlers = {
    onDragStart(event: DragEvent<HTMLElement>) {
      const id = tabAt(event)?.dataset.slide
      if (!id) return
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', id)
      refuseTabElsewhere(event.currentTarget)
      setDrag({ id, order: visible.map((collection) => collection.id) })
    },
    // Some web views tell a target that was just reached of nothing but the entering.
    onDragEnter: onDragOver,
    onDragOver,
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
