import type { Unsubscribe } from './cloud/cloud.ts'
import type { Listening } from './sync-context.ts'

/** Tells when the cloud can't be reached any more, and when it can again. */
export function watchConnection(
  { userId, cloud, isCurrent }: Listening,
  { lost, back }: { lost(): void; back(): void },
): Unsubscribe {
  let isLost = false
  return cloud.documents.watchDocument(
    // Any document does; this one is followed anyway.
    `users/${userId}/handoff/active`,
    ({ fromCache, hasPendingWrites }) => {
      if (!isCurrent() || hasPendingWrites || fromCache === isLost) return
      isLost = fromCache
      if (isLost) lost()
      else back()
    },
    () => {}, // Its own listener tells of a refusal.
    { includeMetadataChanges: true },
  )
}
