import { useAppStore } from '../../store/app-store.ts'
import { cardName } from '../card/clip-card.tsx'
import { isQueryLoaded } from '../clips/loaded-query.ts'

/** Says what a search found and which clip Enter would paste, until an arrow key chooses one. */
export function SearchOutcome() {
  const best = useAppStore(({ searchQuery, isLoading, hasChosen, items, selectedId }) =>
    searchQuery.trim() && !isLoading && isQueryLoaded(searchQuery) && !hasChosen
      ? items.find(({ id }) => id === selectedId)
      : undefined,
  )
  const count = useAppStore(({ items, hasMore }) =>
    hasMore ? `${items.length} or more clips` : `${items.length} clips`,
  )
  return (
    <p className="visually-hidden" role="status">
      {best && `${count === '1 clips' ? '1 clip' : count}. ${cardName(best)}`}
    </p>
  )
}
