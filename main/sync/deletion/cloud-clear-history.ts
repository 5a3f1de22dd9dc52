import { readClipDocument, type CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import {
  clearPendingHistoryClear,
  getHistoryClearSeen,
  getPendingHistoryClear,
  getPendingHistoryClearCursor,
  setPendingHistoryClear,
  setPendingHistoryClearCursor,
} from '../../core/pending-operations.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { getPullCursor } from '../../core/sync-progress.ts'
import { getSettings } from '../../core/settings-store.ts'
import { inAllowedParts } from '../../cloud/allowed-writes.ts'
import type { ClearableClip } from './clear-history.ts'
import { clipsOf } from '../documents/clip-documents.ts'
import { unreachable } from '../../cloud/cloud-failures.ts'
import { cloudTime, SERVER_TIME, type CloudDocument, type CloudDocuments, type CloudWrite } from '../../cloud/cloud.ts'
import { certainClockBehind } from '../../cloud/server-clock.ts'
import { bringBack } from '../receiving/received-clip.ts'
import { mayDeletionGoUp } from '../which-change-wins.ts'
import { runningSync, type CloudHistoryClear, type SyncContext } from '../sync-context.ts'
import { withSyncTimeout } from '../../cloud/sync-errors.ts'

const HISTORY_CLEAR_PAGE = 500
const PAGE_LIMIT_MS = 20_000
const HISTORY_CLEAR_BATCH = 400

interface ClearSteps {
  write?(part: readonly CloudWrite[]): Promise<void>
  finished?(lastId: string): void
}

/** Whether a clear that reaches the cloud late still holds for a clip. */
export function shouldTombstoneOnClear(
  clip: ClearableClip,
  { keptHashes, ...clear }: { clearedAt: number; seen?: number; keptHashes: ReadonlySet<string | null> },
): boolean {
  const { deletedAt, isPinned, isFavorite, hash } = clip
  if (deletedAt !== null || isPinned || isFavorite) return false
  return !(hash && keptHashes.has(hash)) && !isUsedSince(clip, clear)
}

/** Whether the user has copied or restored the clip on another device after the clear. */
function isUsedSince({ uses, updatedAt }: ClearableClip, { clearedAt, seen }: { clearedAt: number; seen?: number }) {
  return uses?.use
    ? !mayDeletionGoUp({ at: clearedAt, seen, wasKept: false }, uses, getDeviceId(), Date.now())
    : (updatedAt ?? 0) > clearedAt
}

/** The account's part of Clear history. */
export function createCloudHistoryClear(context: SyncContext): CloudHistoryClear {
  const { library, session } = context

  function running() {
    const running = runningSync(context)
    if (running) return { userId: running.userId, documents: running.cloud.documents }
    // Without a network, or while its key is locked, sync has not started yet: what is cleared now is cleared there later.
    if (session.user && getSettings().cloudSyncEnabled) throw unreachable()
    throw new Error('Sign in and turn on Cloud sync first.')
  }

  /** The server's time of the newest change in the last list of clips. */
  let listedUpTo = 0
  /** What that list told of each document. */
  const listed = new Map<string, Pick<CloudClipboardDocument, 'hash' | 'use'>>()

  function clearable(document: CloudDocument): ClearableClip {
    const uses = readClipDocument(document)
    const { id, hash, deletedAt, isPinned, isFavorite, updatedAt, restoredAt, syncedAt } = uses
    listedUpTo = Math.max(listedUpTo, syncedAt)
    listed.set(id, { hash, use: uses.use })
    // What was restored, or has only now come up from another device, is as good as used at that time.
    const usedAt = Math.max(updatedAt, restoredAt) || null
    return { id, hash: hash || null, deletedAt, isPinned, isFavorite, updatedAt: usedAt, uses }
  }

  async function listClips(documents: CloudDocuments, userId: string, label: string): Promise<ClearableClip[]> {
    const clips: ClearableClip[] = []
    listed.clear()
    for (let startAfter: string | undefined; ;) {
      const page = await withSyncTimeout(
        documents.query({
          collection: clipsOf(userId),
          orderBy: ['__name__', 'asc'],
          limit: HISTORY_CLEAR_PAGE,
          startAfter,
        }),
        PAGE_LIMIT_MS,
        label,
      )
      clips.push(...page.map(clearable))
      if (page.length < HISTORY_CLEAR_PAGE) return clips
      startAfter = page.at(-1)!.id
    }
  }

  async function tombstone(
    { documents, userId }: ReturnType<typeof running>,
    ids: readonly string[],
    at: number,
    { finished, write = (part) => documents.writeAll(part) }: ClearSteps = {},
  ): Promise<string[]> {
    const failedIds: string[] = []
    context.deletion.rememberOwnClear(
      at,
      ids.flatMap((id) => listed.get(id) ?? []),
    )
    for (let from = 0; from < ids.length; from += HISTORY_CLEAR_BATCH) {
      const batch = ids.slice(from, from + HISTORY_CLEAR_BATCH)
      const writes = batch.map((id): CloudWrite => ({
        // A clip erased meanwhile must not come back as an empty document.
        kind: 'update',
        path: `${clipsOf(userId)}/${id}`,
        fields: { deletedAt: at, updatedAt: at, syncedAt: SERVER_TIME },
      }))
      const refused = await inAllowedParts(writes, write, 'clear-history batch')
      failedIds.push(...refused.map(({ item: { path } }) => path.slice(path.lastIndexOf('/') + 1)))
      finished?.(batch.at(-1)!)
    }
    return failedIds
  }

  /** Both devices may have come back at once: what the other one has sent since `known` was listed stays. */
  const writeUnused = (
    documents: CloudDocuments,
    writes: readonly CloudWrite[],
    known: ReadonlyMap<string, ClearableClip>,
  ): Promise<void> =>
    documents.transaction(async (transaction) => {
      const found = await Promise.all(writes.map(({ path }) => transaction.read(path)))
      for (const [place, document] of found.entries()) {
        const clip = document && readClipDocument(document)
        const isUnused = clip && clip.use === known.get(clip.id)?.uses?.use && !clip.isPinned && !clip.isFavorite
        if (isUnused) transaction.write(writes[place]!)
      }
    })

  return {
    async listClearableClips({ onlyNews = false } = {}) {
      const { userId, documents } = running()
      if (!onlyNews) return listClips(documents, userId, 'clear-history list')
      const news = documents.query({
        collection: clipsOf(userId),
        where: [['syncedAt', '>', cloudTime(listedUpTo)]],
        orderBy: ['syncedAt', 'asc'],
      })
      return (await withSyncTimeout(news, PAGE_LIMIT_MS, 'clear-history news')).map(clearable)
    },
    tombstoneClips: async (ids, at) => ({ failedIds: await tombstone(running(), ids, at) }),

    queueHistoryClear(at) {
      if (session.user) setPendingHistoryClear(session.user.uid, at, getPullCursor(session.user.uid) ?? undefined)
    },
    unqueueHistoryClear(at) {
      if (session.user) clearPendingHistoryClear(session.user.uid, at)
    },

    async retryPendingHistoryClear(userId, clearedAt) {
      const account = running()
      const clips = await listClips(account.documents, userId, 'clear-history retry list')
      // What is pinned anywhere, or live on this computer now, stays in all its documents.
      const isKept = (clip: ClearableClip) => clip.deletedAt === null && (clip.isPinned || clip.isFavorite)
      const local = await library.listLiveClipFlags()
      const keptHashes = new Set([...clips.filter(isKept), ...local].map(({ hash }) => hash))
      const seen = getHistoryClearSeen(userId) ?? clearedAt + (await certainClockBehind(account))
      const clear = { clearedAt, seen, keptHashes }
      // What stays in the account stays here.
      let isAnyBack = false
      for (const clip of clips) {
        const isStaying = clip.hash && clip.deletedAt === null && !shouldTombstoneOnClear(clip, clear)
        if (isStaying && (await bringBack(context, clip.uses!))) isAnyBack = true
      }
      if (isAnyBack) context.callbacks().remoteRefresh()
      const done = getPendingHistoryClearCursor(userId) ?? ''
      const ids = clips.filter((clip) => clip.id > done && shouldTombstoneOnClear(clip, clear)).map(({ id }) => id)
      const known = new Map(clips.map((clip) => [clip.id, clip]))
      const refused = await tombstone(account, ids, clearedAt, {
        write: (part) => writeUnused(account.documents, part, known),
        finished(lastId) {
          // A newer clear begins at the first clip.
          if (getPendingHistoryClear(userId) === clearedAt) setPendingHistoryClearCursor(userId, lastId)
        },
      })
      if (refused.length > 0) console.warn(`[sync] ${refused.length} clips refused the history-clear tombstone`)
    },
  }
}
