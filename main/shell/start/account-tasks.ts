/** What a signed-in account lets the program catch up on. */
import { getSettings } from '../../core/settings-store.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { imageCaptioner } from '../../library/ai/image-captioner.ts'
import { searchContextEnricher } from '../../library/ai/search-context-enricher.ts'
import type { PageEvents } from '../../services/page-events.ts'
import type { SyncEngine } from '../../sync/sync-engine.ts'
import { isDone, markDone } from './one-time-tasks.ts'
import { overlayConsoleLog } from '../../core/overlay-log.ts'

const REARM_MS = 30 * 60_000
const CAPTION_BATCH = 10
const CAPTION_PAUSE_MS = 250
const CAPTIONS_DONE = 'caption-cloud-backfill-v2.done'
export const TIMELINE_DONE = 'timeline-repair-v1.done'

/** Tells when a condition begins to hold, and again after half an hour in which it went on. */
export function risingEdge(rearmMs = REARM_MS) {
  let held = false
  let lastAt = -Infinity
  return (holds: boolean, now = Date.now()): boolean => {
    const rises = holds && (!held || now - lastAt >= rearmMs || now < lastAt)
    held = holds
    if (rises) lastAt = now
    return rises
  }
}

/** Called each time the account's document was read. */
export function createAccountTasks(syncEngine: Pick<SyncEngine, 'repairInflatedCloudTimestamps'>): () => void {
  const syncBegins = risingEdge()

  async function repairTimeline(): Promise<void> {
    if (isDone(TIMELINE_DONE)) return
    try {
      const rewritten = await syncEngine.repairInflatedCloudTimestamps()
      overlayConsoleLog(`timeline repair: rewrote ${rewritten} inflated updatedAt stamps`)
      markDone(TIMELINE_DONE)
    } catch (error) {
      overlayConsoleLog(`timeline repair failed: ${(error as Error).message}`)
    }
  }

  return () => {
    imageCaptioner.nudge()
    searchContextEnricher.nudge()
    if (syncBegins(getSettings().cloudSyncEnabled)) void repairTimeline()
  }
}

interface BackfillDeps {
  library: Pick<ClipboardDatabase, 'getCaptionedImages'>
  syncEngine: Pick<SyncEngine, 'patchItemMetadata'>
  events: PageEvents
}

/** Brings the descriptions of pictures to the cloud, once; `force` does it again. Returns how many were sent. */
export function createCaptionBackfill({ library, syncEngine, events }: BackfillDeps) {
  let isRunning = false
  return async function backfillCaptionMetadataToCloud({ force = false } = {}): Promise<number> {
    if (!getSettings().cloudSyncEnabled || isRunning) return 0
    if (!force && isDone(CAPTIONS_DONE)) {
      overlayConsoleLog('caption metadata backfill: already completed — skipping')
      return 0
    }
    isRunning = true
    try {
      const clips = library.getCaptionedImages()
      if (clips.length > 0) overlayConsoleLog(`caption metadata backfill: pushing ${clips.length} captions to cloud`)
      for (let start = 0; start < clips.length; start += CAPTION_BATCH) {
        const batch = clips.slice(start, start + CAPTION_BATCH)
        await Promise.allSettled(batch.map((clip) => syncEngine.patchItemMetadata(clip, { silent: true })))
        await new Promise((resolve) => setTimeout(resolve, CAPTION_PAUSE_MS))
      }
      markDone(CAPTIONS_DONE)
      if (clips.length === 0) return 0
      overlayConsoleLog(`caption metadata backfill: pushed ${clips.length} captions to cloud`)
      events.toOverlay('clipboard:refresh')
      return clips.length
    } finally {
      isRunning = false
    }
  }
}
