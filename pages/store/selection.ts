import { mayPasteUnseen } from '../../packages/shared/unproven-clips.ts'
import type { AppStoreState } from './app-store.ts'
import { isCaptureGhost } from './capture-placeholder.ts'

/** The clip that the user went to, while it is listed. */
export const chosenOf = ({ items, chosenId }: AppStoreState): string | null =>
  items.some(({ id }) => id === chosenId) ? chosenId : null

/** What the shelf opens on: Enter pastes it, looked at or not. */
function openingOf({ items, hasNewer, searchQuery, lastNewId, currentClipboardId }: AppStoreState): string | null {
  // The newest clips are not among the loaded ones, and nobody asked for the first of these.
  if (hasNewer) return null
  // A search is for its best match.
  if (searchQuery.trim()) return items[0]?.id ?? null
  // Where a clock went ahead, older clips stand before the last copy.
  const lastCopy = items.filter(({ id }) => id === lastNewId && id === currentClipboardId)
  return [...lastCopy, ...items].find((clip) => mayPasteUnseen(clip) && !isCaptureGhost(clip))?.id ?? null
}

/** What is selected, which Enter pastes: the clip that the user chose, else what the shelf opens on. */
export const selectedIdOf = (state: AppStoreState): string | null => chosenOf(state) ?? openingOf(state)

/** What the keys copy, paste and delete: several marked clips in the order of marking, else the selected one. */
export function clipsToUse(state: AppStoreState): string[] {
  if (state.selectedIds.size > 1) return [...state.selectedIds]
  const selectedId = selectedIdOf(state)
  const selected = state.items.find(({ id }) => id === selectedId)
  return selected && !isCaptureGhost(selected) ? [selected.id] : []
}

type Selection = Pick<AppStoreState, 'chosenId' | 'selectedIds'>

/** What is chosen and marked once clips have left the list: no action may take what is out of sight. */
export function afterLoss({ chosenId, selectedIds }: Selection, isListed: (id: string) => boolean): Selection {
  const left = [...selectedIds].filter(isListed)
  if (left.length === selectedIds.size) return { chosenId, selectedIds }
  return { chosenId: left.at(-1) ?? chosenId, selectedIds: new Set(left) }
}

/** The keys held with a click. */
export interface SelectFlags {
  /** Ctrl or Cmd. */
  multi: boolean
  /** Shift. */
  range: boolean
}

/** What is chosen and marked after a click on a card. */
export function afterClick(state: AppStoreState, id: string, { multi, range }: SelectFlags): Selection {
  const { items, selectedIds } = state
  if (range) {
    const from = selectedIdOf(state) ?? items[0]?.id ?? id
    const places = [from, id].map((one) => items.findIndex((item) => item.id === one))
    const between = items.slice(Math.min(...places), Math.max(...places) + 1)
    return { chosenId: from, selectedIds: new Set([...selectedIds, ...between.map((item) => item.id)]) }
  }
  if (!multi) return { chosenId: id, selectedIds: new Set() }
  const marked = new Set(selectedIds)
  if (!marked.delete(id)) {
    const chosenId = chosenOf(state)
    // It adds to the clip that was chosen, never to the one that the shelf opened on.
    if (marked.size === 0 && chosenId) marked.add(chosenId)
    marked.add(id)
  }
  return { chosenId: [...marked].at(-1) ?? null, selectedIds: marked }
}
