import { repairedClipUpdatedAt } from '../../../packages/shared/clip-timeline.ts'
import { parseMetadata } from '../clips/clip-records.ts'
import { LAST_TIME } from '../../../packages/shared/metadata-values.ts'
import { updateClip, type StoredClip } from '../store/clip-table.ts'
import { eachClip, inSlices } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

/** Older versions took any number for a time, and the shelf cannot show a clip without one. Costs two index look-ups. */
export function repairImpossibleTimes(store: Store, now = Date.now()): void {
  for (const column of ['created_at', 'updated_at'])
    store.run(
      `UPDATE clipboard_items SET ${column} = ? WHERE ${column} > ${LAST_TIME} OR ${column} < -${LAST_TIME}`,
      now,
    )
}

/** Puts clips back that something other than a copy had moved forward; returns how many. */
export async function deflateInflatedUpdatedAt(store: Store): Promise<number> {
  return (await inSlices(store, deflate(store))) ?? 0
}

function* deflate(store: Store) {
  let repaired = 0
  for (const row of eachClip(store, 'deleted_at IS NULL')) {
    const updatedAt = row && earnedPlace(store, row)
    if (row && updatedAt) {
      updateClip(store, row.id, { updated_at: updatedAt })
      repaired++
    }
    yield
  }
  return repaired
}

function earnedPlace(store: Store, row: StoredClip): number | null {
  return repairedClipUpdatedAt(row.updated_at, row.created_at, parseMetadata(store, row.metadata).contentEventAt)
}
