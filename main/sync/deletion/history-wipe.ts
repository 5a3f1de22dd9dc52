import {
  type CloudClipboardDocument,
  isErased,
  isWholeClip,
  readClipDocument,
} from '../../../packages/shared/cloud-clip-document.ts'
import { type CloudDocuments, type CloudFields, type CloudWrite, SERVER_TIME } from '../../cloud/cloud.ts'
import { decryptCloudRow } from '../../crypto/cloud-documents.ts'
import type { SyncKey } from '../../crypto/encryption.ts'
import { isGenuine, mayErase } from '../../crypto/readable-documents.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { shownText } from '../../core/shown-text.ts'
import { getWipeSeen, resetBackfill, setWipeSeen } from '../../core/sync-progress.ts'
import { clipsOf } from '../documents/clip-documents.ts'
import { isDeleted, markOfDeletion } from '../documents/deleted-documents.ts'
import type { HistoryWipe, SyncContext } from '../sync-context.ts'
import { isKnownHere, storeCloudClip } from '../receiving/received-clip.ts'

const PAGE = 400

/** The clip as a document of a readable account; null for one that this key doesn't open, or whose files are sealed, too. */
function opened(clip: CloudClipboardDocument, key: SyncKey | null): CloudFields | null {
  if (!key || clip.type === 'file' || clip.storagePath || !isGenuine(key, clip)) return null
  const found = decryptCloudRow(clip, key)
  if (!found) return null
  const { content, preview, title, metadata, sourceApp, deviceName } = found
  const texts = { content, preview, title, metadata, sourceApp, deviceName }
  return { ...texts, enc: null, e2eeKeyId: null, syncedAt: SERVER_TIME }
}

/**
 * The wipe of the account's history in the cloud when encryption is turned off, and how every device then sends its own
 * up again. It deletes nothing for the user: that is Clear history.
 */
export function createHistoryWipe(context: SyncContext): HistoryWipe {
  const { library, published, session } = context

  /** All documents of the account's clips, some at a time. */
  async function* pagesOf(documents: CloudDocuments, userId: string) {
    for (let startAfter: string | undefined; ;) {
      const page = await documents.query({
        collection: clipsOf(userId),
        orderBy: ['__name__', 'asc'],
        limit: PAGE,
        startAfter,
      })
      yield page.map((document) => readClipDocument(document))
      if (page.length < PAGE) return
      startAfter = page.at(-1)!.id
    }
  }

  /**
   * Files go before the documents that name them: what a quit leaves over can be erased again. What the key opens stays,
   * readable: a device that was away learns by it what was restored meanwhile. Of deleted clips the mark stays that they
   * are, and of erased ones what the key vouches for: such a device would keep them. What is readable already came from a
   * device on which encryption was off, and may be nowhere else.
   */
  async function wipe(documents: CloudDocuments, userId: string, key: SyncKey | null): Promise<void> {
    for await (const page of pagesOf(documents, userId)) {
      const clips = page.filter((clip) => clip.enc || isDeleted(clip))
      await Promise.all(
        clips
          .filter(({ type, storagePath }) => type === 'file' || storagePath)
          .map(({ id }) => context.deletion.deleteStorageForClip(userId, id)),
      )
      await documents.writeAll(
        clips.map((clip): CloudWrite => {
          const path = `${clipsOf(userId)}/${clip.id}`
          if (!isDeleted(clip)) {
            const fields = opened(clip, key)
            return fields ? { kind: 'merge', path, fields } : { kind: 'delete', path }
          }
          const erasedAt = key && isErased(clip) && mayErase(key, clip) ? clip.erasedAt : undefined
          return { kind: 'set', path, fields: { ...markOfDeletion(clip), erasedAt } }
        }),
      )
    }
  }

  return {
    async wipeCloudHistory(key) {
      const { cloud, user } = session
      if (!cloud || !user) return
      try {
        await wipe(cloud.documents, user.uid, key)
        // Devices follow only what is later than the last one, which a clock that goes ahead may have dated.
        const clearedAt = Math.max(Date.now(), getWipeSeen(user.uid) + 1)
        setWipeSeen(user.uid, clearedAt)
        await cloud.documents.merge(`users/${user.uid}/config/history`, {
          clearedAt,
          deviceId: getDeviceId(),
          syncedAt: SERVER_TIME,
        })
      } catch (error) {
        published.emitState({ status: 'error', error: shownText(error, 'Cloud clear failed') })
      }
    },

    async fetchMissingClips() {
      const { cloud, user } = session
      let hasFetched = false
      if (!cloud || !user) return hasFetched
      for await (const clips of pagesOf(cloud.documents, user.uid))
        for (const clip of clips) {
          if (isKnownHere(context, clip) || isDeleted(clip) || !isWholeClip(clip)) continue
          if (await storeCloudClip(context, clip)) hasFetched = true
        }
      return hasFetched
    },

    // The copies kept here are often the only ones left: they stay, and go up again with their clips.
    async sendAllAgain(userId) {
      try {
        await context.files.forgetTransfers()
        for await (const { id, metadata } of library.eachFileItem({ bin: true }))
          if (metadata.files) library.mergeItemMetadata(id, { files: undefined })
      } catch (error) {
        console.warn('[sync] files count as sent that may have to go up again:', (error as Error).message)
      }
      resetBackfill(userId)
      void context.historyUpload.backfillLocalHistory(userId)
    },
  }
}
