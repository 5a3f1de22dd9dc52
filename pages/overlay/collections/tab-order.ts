import type { Collection } from '../../../packages/shared/search-filters.ts'

/** Takes an entry to the place of another one. */
export function moveTo(order: readonly string[], moved: string, place: string): string[] {
  const target = order.indexOf(place)
  if (target < 0 || !order.includes(moved)) return [...order]
  return order.filter((id) => id !== moved).toSpliced(target, 0, moved)
}

/** The order of all collections after the visible ones were moved: hidden ones keep their places. */
export function orderWithHidden(collections: readonly Collection[], visible: readonly string[]): string[] {
  const next = visible.values()
  return collections.map(({ id, enabled }) => (enabled ? (next.next().value ?? id) : id))
}
