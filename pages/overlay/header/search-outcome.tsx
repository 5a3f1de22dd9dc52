import { useAppStore } from '../../store/app-store.ts'
import { chosenOf } from '../../store/selection.ts'
import { cardName } from '../card/clip-card.tsx'
import { isViewShown } from '../clips/shelf-view.ts'

const countText = (count: number, hasMore: boolean): string => {
  if (hasMore) return `${count} or more clips`
  return count === 1 ? '1 clip' : `${count} clips`
}

/** Says what a search found and which clip Enter would paste, until an arrow key chooses one. */
export function SearchOutcome() {
  const outcome = useAppStore((state) => {
    const { searchQuery, items, hasMore } = state
    if (!searchQuery.trim() || !isViewShown(state) || chosenOf(state)) return ''
    return items[0] ? `${countText(items.length, hasMore)}. ${cardName(items[0])}` : ''
  })
  return (
    <p className="visually-hidden" role="status">
      {outcome}
    </p>
  )
}
