import { useAppStore } from '../../store/app-store.ts'
import { cardName } from '../card/clip-card.tsx'
import { isQueryLoaded } from '../clips/loaded-query.ts'

const countText = (count: number, hasMore: boolean): string => {
  if (hasMore) return `${count} or more clips`
  return count === 1 ? '1 clip' : `${count} clips`
}

/** Says what a search found and which clip Enter would paste, until an arrow key chooses one. */
export function SearchOutcome() {
  const outcome = useAppStore(({ searchQuery, isLoading, hasChosen, items, hasMore, selectedId }) => {
    if (!searchQuery.trim() || isLoading || hasChosen || !isQueryLoaded(searchQuery)) return ''
    const best = items.find(({ id }) => id === selectedId)
    return best ? `${countText(items.length, hasMore)}. ${cardName(best)}` : ''
  })
  return (
    <p className="visually-hidden" role="status">
      {outcome}
    </p>
  )
}
