import type { CloudDocuments, CloudWrite } from './cloud.ts'
import { errorCode, isConnectionLoss, withSyncTimeout } from './sync-errors.ts'

const BATCH_LIMIT_MS = 30_000

interface RefusedWrite {
  path: string
  error: unknown
}

/**
 * Writes documents together, as many as a batch takes. Where the account refuses one of them, or one is gone, the
 * others are written anyway. Returns the refused ones with the reason; rejects when the cloud cannot be reached.
 */
export async function writeWhatIsAllowed(
  documents: CloudDocuments,
  writes: readonly CloudWrite[],
  label: string,
): Promise<RefusedWrite[]> {
  if (writes.length === 0) return []
  try {
    await withSyncTimeout(documents.writeAll(writes), BATCH_LIMIT_MS, label)
    return []
  } catch (error) {
    if (isConnectionLoss(error) || errorCode(error) === 'unauthenticated') throw error
    if (writes.length === 1) return [{ path: writes[0]!.path, error }]
    const middle = Math.ceil(writes.length / 2)
    const refused = await writeWhatIsAllowed(documents, writes.slice(0, middle), label)
    return [...refused, ...(await writeWhatIsAllowed(documents, writes.slice(middle), label))]
  }
}
