/** Deleting clips, and the way back: a clip that the user deletes stays in Recently Deleted for 30 days. */
import { randomUUID } from 'node:crypto'
import { memberOfGhost } from '../../packages/shared/cloud-clips.ts'
import { isLookAlikeKey } from '../../packages/shared/image-identity.ts'
import type { RecentlyDeletedItem } from '../../packages/shared/search-filters.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../core/crash-reporting.ts'
import { getSettings } from '../core/settings-store.ts'
import { shownText } from '../core/shown-text.ts'
import type { CoreServices } from '../services/core-services.ts'
import {
  applyClearHistory,
  previewClearHistory,
  type ClearHistoryCloud,
  type ClearHistoryPlan,
} from '../sync/deletion/clear-history.ts'
import type { SyncEngine } from '../sync/sync-engine.ts'
import { attempt } from './attempt.ts'
import type { RequestHandlers } from './bridge-transport.ts'

/** How long a user may look at what Clear history will move. */
const PLAN_VALID_MS = 15 * 60_000

const isTransient = (error: unknown): boolean => {
  const { code = '', timedOut, message = '' } = error as { code?: string; timedOut?: boolean; message?: string }
  return (
    Boolean(timedOut) ||
    /(?:^|\/)(?:unavailable|deadline-exceeded|resource-exhausted)$/.test(code) ||
    /network|fetch failed|timed out|ECONN|ENOTFOUND|EAI_AGAIN|offline/i.test(message)
  )
}

const clearHistoryCloud = (syncEngine: SyncEngine): ClearHistoryCloud => ({
  isActive() {
    const { enabled, userId } = syncEngine.getState()
    return Boolean(userId) && (enabled || getSettings().cloudSyncEnabled)
  },
  listClips: () => syncEngine.listClearableClips(),
  listNews: () => syncEngine.listClearableClips({ onlyNews: true }),
  tombstone: (ids, at) => syncEngine.tombstoneClips(ids, at),
  underWay: () => syncEngine.contentsUnderWay(),
  deleteLate: (clips) => void syncEngine.deleteItems(clips),
  queue: (at) => syncEngine.queueHistoryClear(at),
  unqueue: (at) => syncEngine.unqueueHistoryClear(at),
  isRetryable: isTransient,
})

export function deletionHandlers({ library, sharing, syncEngine, events, tray, pasteQueue }: CoreServices) {
  const isSyncing = () => syncEngine.getState().enabled
  let planned: { token: string; plan: ClearHistoryPlan; at: number } | undefined

  /** A clip that is still on its way can only be taken out of the collection that awaits it. */
  function stopAwaiting(id: string): boolean {
    const member = memberOfGhost(id)
    if (!member) return false
    library.deleteMembershipFromCloud(member.collectionId, member.hash)
    void syncEngine.deleteMembership(member.collectionId, member.hash)
    return true
  }

  // The program ended while these could still be taken back.
  const left = library.plannedDelete()
  if (left.length > 0) {
    sharing.deleteOnceSeen(left)
    deleteClips(left).catch((error: Error) => console.warn('[delete] clips stay:', error.message))
  }

  /** Rejects, once all others are deleted, when a clip that people share could not be. */
  async function deleteClips(given: readonly string[]): Promise<true> {
    const ids = given.filter((id) => !stopAwaiting(id))
    const shared = ids.filter((id) => sharing.getItem(id))
    const failures = (await Promise.allSettled(shared.map(sharing.deleteItem))).filter(
      (result) => result.status === 'rejected',
    )
    const own = ids.filter((id) => !shared.includes(id))
    const clips = own.flatMap((id) => {
      const hash = library.getHashForId(id)
      return hash ? [{ id, hash }] : []
    })
    library.softDeleteItems(own)
    library.planDelete([])
    tray.refreshTrayMenu()
    events.toOverlay('queue:updated', pasteQueue.getPasteQueueState())
    if (clips.length > 0) void syncEngine.deleteItems(clips)
    if (failures[0]) throw failures[0].reason
    return true
  }

  async function listLocal(limit = Infinity, isListed: (item: RecentlyDeletedItem) => boolean = () => true) {
    const items: RecentlyDeletedItem[] = []
    for await (const item of library.eachRecentlyDeleted()) {
      if (isListed(item)) items.push(item)
      if (items.length >= limit) break
    }
    return items
  }

  /** The account's bin, with what only this computer has in its own. */
  async function listDeleted(limit?: number): Promise<{ items: RecentlyDeletedItem[]; count: number }> {
    if (!isSyncing()) return { items: await listLocal(limit), count: library.countRecentlyDeleted() }
    const cloud = await syncEngine.listRecentlyDeleted()
    const ids = new Set(cloud.map(({ id }) => id))
    const hashes = new Set(cloud.map(({ hash }) => hash))
    const local = await listLocal(Infinity, ({ id, hash }) => {
      if (ids.has(id)) return false
      if (isLookAlikeKey(hash)) return true
      if (hash && (hashes.has(hash) || library.hasItemWithHash(hash))) return false
      hashes.add(hash)
      return true
    })
    const items = [...cloud, ...local].sort((a, b) => b.deletedAt - a.deletedAt)
    return { items: items.slice(0, limit), count: items.length }
  }

  /** Returns whether the clip is still missing from the account, so that it must be pushed again. */
  async function restoreInCloud(id: string, hash: string | null): Promise<boolean> {
    if (!isSyncing()) return true
    try {
      await syncEngine.restoreDeletedItem(id)
      return false
    } catch (error) {
      if ((error as { code?: string }).code === 'clip-unavailable' && hash) return true
      throw error
    }
  }

  /** What is erased here leaves its collections in the account as well: other devices would have it there, or wait for it. */
  async function erase<Answer>(clips: () => Answer | Promise<Answer>): Promise<Answer> {
    const before = library.getManualMemberships()
    const answer = await clips()
    const left = new Set(library.getManualMemberships().map(({ collectionId, hash }) => `${collectionId} ${hash}`))
    for (const { collectionId, hash } of before)
      if (!left.has(`${collectionId} ${hash}`)) void syncEngine.deleteMembership(collectionId, hash)
    return answer
  }

  return {
    'clipboard:delete': (_asking, id) => deleteClips([id]),
    'clipboard:deleteMany': (_asking, ids) => deleteClips(ids),
    'clipboard:planDelete': (_asking, ids) => {
      library.planDelete(ids)
      return true
    },

    'clipboard:clearHistoryPreview': async () => {
      const plan = await previewClearHistory(library, clearHistoryCloud(syncEngine))
      planned = { token: randomUUID(), plan, at: Date.now() }
      return { count: plan.count, localOnly: plan.localOnly, token: planned.token }
    },
    'clipboard:clear': async (_asking, token) => {
      if (!planned || token !== planned.token || Date.now() - planned.at > PLAN_VALID_MS) {
        const error = 'Open Clear history again to see what it will move.'
        return { ok: false, moved: 0, scope: 'this-device', error }
      }
      const { plan } = planned
      planned = undefined
      const clear = () => applyClearHistory(plan, library, clearHistoryCloud(syncEngine))
      const result = await syncEngine.holdNews(clear)
      addCrashBreadcrumb('database', 'clear_history', `${result.scope}:${result.moved}`)
      events.toEveryWindow('clipboard:refresh')
      tray.refreshTrayMenu()
      return result
    },
    'clipboard:dedup': async () => {
      let removed = 0
      if (!isCrashSafeMode())
        await library.dedupImages((clips) => {
          removed = clips.length
          if (removed === 0) return
          events.toOverlay('clipboard:refresh')
          tray.refreshTrayMenu()
          if (getSettings().cloudSyncEnabled) void syncEngine.deleteItems(clips)
        })
      return { ok: true, removed }
    },

    'trash:list': async (_asking, limit) => {
      try {
        return { ok: true, ...(await listDeleted(limit)) }
      } catch (error) {
        const reason = shownText(error, 'Could not load Recently Deleted')
        const items = await listLocal(limit).catch(() => [])
        return {
          ok: false,
          items,
          count: items.length && library.countRecentlyDeleted(),
          error: `Showing clips on this computer only. ${reason}`,
        }
      }
    },
    'trash:restore': (_asking, id) =>
      attempt('Restore failed', async () => {
        const hash = library.getHashForId(id)
        if (!hash && !isSyncing()) throw new Error('This clip is gone: it has been erased meanwhile.')
        const isLost = await syncEngine.holdNews(async () => {
          const isMissing = await restoreInCloud(id, hash)
          if (!library.hasLiveCopy(id)) library.restoreDeletedItemLocal(id)
          return isMissing
        })
        if (isLost && library.isLive(id)) void syncEngine.pushRestored([id])
        events.toEveryWindow('clipboard:refresh')
        tray.refreshTrayMenu()
      }),
    'trash:purge': (_asking, id) =>
      attempt('Delete failed', async () => {
        const known = library.getHashForId(id)
        const hash = (isSyncing() && (await syncEngine.purgeDeletedItem(id))) || known
        await erase(() => {
          if (library.isTrashed(id)) library.purgeDeletedItemLocal(id)
          if (hash) library.purgeDeletedByHash(hash)
        })
      }),
    'trash:restoreAll': () =>
      attempt('Restore failed', async () => {
        const { restored, failed } = await syncEngine.holdNews(async () => ({
          ...(isSyncing() ? await syncEngine.restoreAllDeleted() : { failed: 0 }),
          restored: await library.restoreAllTrashedLocal(),
        }))
        void syncEngine.pushRestored(restored)
        events.toEveryWindow('clipboard:refresh')
        tray.refreshTrayMenu()
        return { restored: restored.length, failed }
      }),
    'trash:purgeAll': () =>
      attempt('Purge failed', async () => {
        const cloudPurgedCount = isSyncing() ? await syncEngine.purgeAllDeleted() : 0
        return { purged: await erase(() => library.purgeAllDeletedLocal()), cloudPurgedCount }
      }),
  } satisfies Partial<RequestHandlers>
}
