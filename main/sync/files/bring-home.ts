import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { shownText } from '../../core/shown-text.ts'
import { isDiskFull } from '../../core/whole-files.ts'
import { CloudError } from '../../cloud/cloud.ts'
import type { SyncContext } from '../sync-context.ts'
import type { LeftInCloud } from '../../crypto/synced-account.ts'
import { errorCode, isConnectionLoss, StorageSkippedError } from '../../cloud/sync-errors.ts'
import { readFileAssets } from './file-assets.ts'
import { fetchFullImage } from './full-image.ts'
import { localFiles } from './local-files.ts'

const PAGE = 50
/** Pictures are held in memory while they are opened. */
const AT_ONCE = 3

/** Another device's clip is described here from the start; its full picture or its files come when somebody needs them. */
async function isOnlyInCloud(context: SyncContext, clip: ClipboardItem): Promise<boolean> {
  if (clip.type === 'image') return Boolean(clip.metadata.storagePath)
  const files = readFileAssets(clip.metadata)
  return files.length > 0 && !(await localFiles(clip, context, files.length))
}

/** What the cloud said, where a text for the user stands around it. */
const causeOf = (error: unknown): unknown => (error instanceof StorageSkippedError && error.cause) || error

function reasonOf(failure: unknown): string {
  if (isDiskFull(failure)) return shownText(failure, '')
  const isForUser = failure instanceof StorageSkippedError || failure instanceof CloudError
  return isForUser ? failure.message : 'The download failed. Try again later.'
}

/**
 * Fetches every picture and file that only the cloud holds in full, before it is removed there. Clips in Recently Deleted
 * are fetched where that can be done, and count for nothing otherwise.
 */
export async function bringHome(
  context: SyncContext,
  materializeFileClip: (clip: ClipboardItem) => Promise<unknown>,
): Promise<LeftInCloud | null> {
  const { library } = context
  const missing = new Set<string>()
  for (let afterId = ''; ;) {
    const page = library.getLargeItems(afterId, PAGE)
    for (const clip of page) if (await isOnlyInCloud(context, clip)) missing.add(clip.id)
    if (page.length < PAGE) break
    afterId = page.at(-1)!.id
    await nextTurn()
  }

  let failure: unknown
  const waiting = [...missing].values()
  async function fetchOneAfterAnother(): Promise<void> {
    for (const id of waiting) {
      // Without a connection the others would only wait for their time limits.
      if (isConnectionLoss(failure)) return
      try {
        const clip = library.getItem(id)
        if (clip) await (clip.type === 'image' ? fetchFullImage(context, clip) : materializeFileClip(clip))
        missing.delete(id)
      } catch (error) {
        console.warn(`[sync] ${id} is only in the cloud, and was not fetched:`, (error as Error).message)
        const cause = causeOf(error)
        // One that the cloud has lost already is not lost by what follows.
        if (errorCode(cause) === 'not-found') missing.delete(id)
        else failure = cause
      }
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, fetchOneAfterAnother))

  const left = [...missing].filter((id) => library.isLive(id))
  if (left.length === 0) return null
  return {
    count: left.length,
    example: library.getListItem(left[0]!)?.title ?? '',
    reason: reasonOf(failure),
  }
}
