import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { shownText } from '../../core/shown-text.ts'
import type { LeftInCloud, SyncContext } from '../sync-context.ts'
import { errorCode, isConnectionLoss, StorageSkippedError } from '../sync-errors.ts'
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

/**
 * Fetches every picture and file that only the cloud holds in full, before it is removed there. Clips in Recently Deleted
 * are fetched where that can be done, and count for nothing otherwise.
 */
export async function bringHome(
  context: SyncContext,
  materializeFileClip: (clip: ClipboardItem) => Promise<unknown>,
): Promise<LeftInCloud | null> {
  const { library } = context
  const elsewhere: string[] = []
  for (let afterId = ''; ;) {
    const page = library.getLargeItems(afterId, PAGE)
    for (const clip of page) if (await isOnlyInCloud(context, clip)) elsewhere.push(clip.id)
    if (page.length < PAGE) break
    afterId = page.at(-1)!.id
    await nextTurn()
  }

  let left = elsewhere.filter((id) => library.isLive(id)).length
  let reason: unknown
  const waiting = elsewhere.values()
  async function fetchOneAfterAnother(): Promise<void> {
    for (const id of waiting) {
      // Without a connection the others would only wait for their time limits.
      if (isConnectionLoss(causeOf(reason))) return
      const clip = library.getItem(id)
      const isLive = library.isLive(id)
      try {
        if (clip) await (clip.type === 'image' ? fetchFullImage(context, clip) : materializeFileClip(clip))
      } catch (error) {
        console.warn(`[sync] ${id} is only in the cloud, and was not fetched:`, (error as Error).message)
        // One that the cloud has lost already is not lost by what follows.
        if (errorCode(causeOf(error)) !== 'not-found') {
          if (isLive) reason = error
          continue
        }
      }
      if (isLive) left--
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, fetchOneAfterAnother))
  return left > 0 ? { count: left, reason: shownText(reason, 'Sign in and try again.') } : null
}
