import type { CloudDocuments, CloudWrite } from './cloud.ts'
import { errorCode, isConnectionLoss, withSyncTimeout } from './sync-errors.ts'

const BATCH_LIMIT_MS = 30_000

/** Refusals that hold for every write of the account. */
const FOR_ALL = ['unauthenticated', 'locked']

interface Refused<Item> {
  item: Item
  error: unknown
}

/**
 * Writes things together. Where the account refuses one of them, the others are written anyway. Returns the refused ones
 * with the reason; rejects when the cloud cannot be reached, or takes nothing.
 */
export async function inAllowedParts<Item>(
  items: readonly Item[],
  write: (part: readonly Item[]) => Promise<unknown>,
  label: string,
): Promise<Refused<Item>[]> {
  if (items.length === 0) return []
  try {
    await withSyncTimeout(write(items), BATCH_LIMIT_MS, label)
    return []
  } catch (error) {
    if (isConnectionLoss(error) || FOR_ALL.includes(errorCode(error))) throw error
    if (items.length === 1) return [{ item: items[0]!, error }]
    const middle = Math.ceil(items.length / 2)
    const refused = await inAllowedParts(items.slice(0, middle), write, label)
    return [...refused, ...(await inAllowedParts(items.slice(middle), write, label))]
  }
}

/** As many documents as a batch takes; one that is gone counts as refused. */
export const writeWhatIsAllowed = (documents: CloudDocuments, writes: readonly CloudWrite[], label: string) =>
  inAllowedParts(writes, (part) => documents.writeAll(part), label)
