import { repairedClipUpdatedAt } from '../../packages/shared/clip-timeline.ts'
import { parseMetadata } from './clip-records.ts'
import { updateClip } from './clip-table.ts'
import { eachClip, inSlices } from './slices.ts'
import type { Store } from './store.ts'

/** Puts clips back that something other than a copy had moved forward; answers how many. */
export async function deflateInflatedUpdatedAt(store: Store): Promise<number> {
  return (await inSlices(store, deflate(store))) ?? 0
}

function* deflate(store: Store) {
  let repaired = 0
  for (const row of eachClip(store, 'deleted_at IS NULL')) {
    const { contentEventAt } = parseMetadata(store, row.metadata)
    const eventAt = typeof contentEventAt === 'number' ? contentEventAt : undefined
    const updatedAt = repairedClipUpdatedAt(row.updated_at, row.created_at, eventAt)
    if (updatedAt !== null) {
      updateClip(store, row.id, { updated_at: updatedAt })
      repaired++
    }
    yield
  }
  return repaired
}
