import { setTimeout as pause } from 'node:timers/promises'
import { repairedClipUpdatedAt } from '../../../packages/shared/clip-timeline.ts'
import { readClipDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { clipsOf } from './clip-documents.ts'
import { CloudError, PAGE } from '../../cloud/cloud.ts'
import { runningSync, type SyncContext } from '../sync-context.ts'

const PAGE_PAUSE_MS = 80

/**
 * What is found out about a clip used to move it forward in the account's timeline. Puts all such clips back and
 * returns how many there were; 0 when sync is off.
 */
export async function repairInflatedCloudTimestamps(context: SyncContext): Promise<number> {
  let repaired = 0
  for (let last: string | undefined; ; await pause(PAGE_PAUSE_MS)) {
    const running = runningSync(context)
    if (!running) return repaired
    const { documents } = running.cloud
    const page = await documents.query({
      collection: clipsOf(running.userId),
      orderBy: ['__name__', 'asc'],
      limit: PAGE,
      startAfter: last,
    })
    for (const document of page) {
      const { updatedAt, createdAt, contentEventAt } = readClipDocument(document)
      const earned = createdAt || contentEventAt ? repairedClipUpdatedAt(updatedAt, createdAt, contentEventAt) : null
      if (earned === null) continue
      // Without `syncedAt`: to the other devices this is no change.
      await documents.update(document.path, { updatedAt: earned }).catch((error: unknown) => {
        if (!(error instanceof CloudError && error.code === 'not-found')) throw error
        repaired-- // Erased meanwhile.
      })
      repaired++
    }
    if (page.length < PAGE) return repaired
    last = page.at(-1)!.id
  }
}
