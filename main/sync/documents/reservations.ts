import type { CloudDocuments } from '../../cloud/cloud.ts'

/** So many contents' cloud ids are remembered: they never change once they are fixed. */
const KNOWN_IDS = 5000

/** The cloud ids of contents: the device that writes one first fixes its id for all. */
export function createReservations() {
  const known = new Map<string, string>()

  function remember(path: string, clipId: string): string {
    if (known.size >= KNOWN_IDS) known.delete(known.keys().next().value!)
    known.set(path, clipId)
    return clipId
  }
  const pathOf = (userId: string, hash: string) => `users/${userId}/clip_hashes/${hash}`
  const idIn = (fields: Record<string, unknown> | undefined) =>
    typeof fields?.clipId === 'string' && fields.clipId ? fields.clipId : null

  return {
    /** Null when no device has written the content yet. */
    async find(documents: CloudDocuments, userId: string, hash: string): Promise<string | null> {
      const path = pathOf(userId, hash)
      const clipId = known.get(path) ?? idIn((await documents.read(path))?.fields)
      return clipId && remember(path, clipId)
    },
    /** The id to write under: the proposed one, or that of the device that was faster. */
    async reserve(documents: CloudDocuments, userId: string, hash: string, proposed: string): Promise<string> {
      const path = pathOf(userId, hash)
      const clipId =
        known.get(path) ??
        (await documents.transaction(async (transaction) => {
          const taken = idIn((await transaction.read(path))?.fields)
          if (!taken) transaction.write({ kind: 'merge', path, fields: { clipId: proposed, createdAt: Date.now() } })
          return taken ?? proposed
        }))
      return remember(path, clipId)
    },
  }
}

export type Reservations = ReturnType<typeof createReservations>
