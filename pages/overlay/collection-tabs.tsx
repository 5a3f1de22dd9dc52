/** The tabs of the collections, with their menu, order and drops. */
export function CollectionTabs(_props: { compact?: boolean }) {
  return null
}

/** The people of the shared collection that is open. */
export function SharedCollectionPeople() {
  return null
}
