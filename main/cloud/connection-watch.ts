import type { Cloud, Unsubscribe } from './cloud.ts'

/** Tells when the cloud can't be reached any more, and when it can again. */
export function watchConnection(
  userId: string,
  { documents }: Cloud,
  { lost, back }: { lost(): void; back(): void },
): Unsubscribe {
  let isLost = false
  return documents.watchDocument(
    // Any document does; this one is followed anyway.
    `users/${userId}/handoff/active`,
    ({ fromCache, hasPendingWrites }) => {
      if (hasPendingWrites || fromCache === isLost) return
      isLost = fromCache
      if (isLost) lost()
      else back()
    },
    () => {}, // Its own listener tells of a refusal.
    { includeMetadataChanges: true },
  )
}
