import { isDeepStrictEqual } from 'node:util'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { holdsClip, readClipDocument, withoutLocalMetadata } from '../../../packages/shared/cloud-clip-document.ts'
import { mergeSensitiveIntoCloudMetadata } from '../../../packages/shared/cloud-envelope.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import type { SyncState } from '../../../packages/shared/sync-records.ts'
import { track } from '../../core/analytics.ts'
import { getDeviceId, getDeviceName } from '../../core/device-identity.ts'
import {
  addPendingPush,
  getPendingPushes,
  getUnsentCopies,
  getUnsentCopy,
  removePendingPush,
  removeUnsentCopy,
  setPendingFlags,
  setUnsentCopy,
} from '../../core/pending-operations.ts'
import { getSettings } from '../../core/settings-store.ts'
import { shownText } from '../../core/shown-text.ts'
import { catchUpSince, setCatchUpWatermark } from '../../core/sync-progress.ts'
import { isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import { encryptString, normalizeE2eeKeyId } from '../../crypto/envelopes.ts'
import { bondOf, decryptCloudRow } from '../../crypto/cloud-documents.ts'
import { copyTimeThere, isGenuine } from '../../crypto/readable-documents.ts'
import { isRecoveryCodeClip } from '../../../packages/shared/recovery-clip.ts'
import { clipFields, clipsOf, flagFields, keyFor, mergeClipboardDoc, sealClip } from '../documents/clip-documents.ts'
import { createClipWrite } from './clip-write.ts'
import { repairInflatedCloudTimestamps } from '../documents/cloud-timeline-repair.ts'
import type { CloudDocuments } from '../../cloud/cloud.ts'
import { unreachable } from '../../cloud/cloud-failures.ts'
import { createReservations } from '../documents/reservations.ts'
import { runningSync, type ClipPush, type PushOptions, type SyncContext } from '../sync-context.ts'
import { hasNews, newsOf } from '../unsent-news.ts'
import { formattingOnAllDevices, nameOfUse } from '../which-change-wins.ts'
import { isTransientNetworkError, StorageSkippedError } from '../../cloud/sync-errors.ts'
import { waitingAccount } from '../account/waiting-account.ts'

/** What an upload itself changes in a clip: it must not give rise to another one. */
const CLOUD_WRITE_TRANSFER_KEYS: ReadonlySet<string> = new Set([
  'transferPending',
  'fileTransfers',
  'files',
  'localAssets',
])

/** Two clips with the same signature need one write. */
export function cloudWriteSignature(clip: ClipboardItem): string {
  const { hash, updatedAt, copyCount, isFavorite, isPinned, title, preview, metadata } = clip
  const entries = Object.entries(metadata)
    .filter(([key]) => !CLOUD_WRITE_TRANSFER_KEYS.has(key))
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return JSON.stringify([hash, updatedAt, copyCount, isFavorite, isPinned, title, preview, entries])
}

/** A copy waits this long at most until it is pushed: a program that ends in between must find it at its next start. */
const UNSENT_MS = 10_000

interface RunningWrite {
  promise: Promise<void>
  /** The account that gets it: to the one that signs in meanwhile it brings nothing. */
  userId: string | undefined
  /** Of the clip as it is being written; empty for a write that carries only a part of it. */
  signature: string
}

/** Brings changed clips to the account, one write of each at a time. */
export function createClipPush(context: SyncContext): ClipPush {
  const { library, session, published, encryption } = context
  const reservations = createReservations()
  const writeItemToCloudNow = createClipWrite(context, reservations)
  const inflightWrites = new Map<string, RunningWrite>()
  /** Pushes under way for each clip: its entry in the queue goes with the last one. */
  const pushing = new Map<string, number>()
  /** New copies that no write has begun of. */
  const unwritten = new Set<string>()

  async function runAlone(id: string, signature: string, write: () => Promise<void>): Promise<void> {
    unwritten.delete(id)
    const running = { promise: write(), userId: session.user?.uid, signature }
    inflightWrites.set(id, running)
    try {
      await running.promise
    } finally {
      if (inflightWrites.get(id) === running) inflightWrites.delete(id)
    }
  }

  /** A write asked for while another one of the clip runs follows it, with the clip as it is by then. */
  async function writeItemToCloud(clip: ClipboardItem, allowHandoff = false): Promise<void> {
    const userId = session.user?.uid
    // Deleted and copied again at once: the copy has to arrive last.
    await context.deletion.whenDeleted(clip.hash)
    for (let next = clip; ;) {
      // What was for the account that was signed in before waits until it is back.
      if (session.user?.uid !== userId) throw unreachable()
      const running = inflightWrites.get(clip.id)
      if (!running) return runAlone(clip.id, cloudWriteSignature(next), () => writeItemToCloudNow(next, allowHandoff))
      await (running.userId === userId ? running.promise : running.promise.catch(() => {}))
      const stored = library.getItem(clip.id)
      if (!stored || library.isTrashed(clip.id)) return
      const isWritten = running.userId === session.user?.uid && running.signature === cloudWriteSignature(stored)
      // What was done after that write began may look the same.
      if (isWritten && !hasNews(running.userId, stored)) return
      next = stored
    }
  }

  /** Resolves when no write of the clip runs, whether or not it succeeded. */
  async function whenWritten(id: string): Promise<void> {
    for (let running = inflightWrites.get(id); running; running = inflightWrites.get(id))
      await running.promise.catch(() => {}) // Its own caller hears of the failure.
  }

  const isHeldBack = () => Date.now() < context.blockedWritesUntil

  /** Sync cannot run just now. Clips made since it last did are found by the catch-up; changes of older ones are not. */
  function pushLater(clip: ClipboardItem): void {
    const uid = waitingAccount(context)
    if (uid && (clip.createdAt <= catchUpSince(uid) || getUnsentCopy(uid, clip.hash) !== null))
      addPendingPush(uid, clip.id)
  }

  /** Not shown once the user has signed out. */
  const showTo =
    (uid: string) =>
    (changes: Partial<SyncState>): void => {
      if (session.user?.uid === uid) published.emitState(changes)
    }

  /** The connection may have gone since the clip arrived: that stays to be read. */
  function showSynced(show: (changes: Partial<SyncState>) => void): void {
    const isCutOff = published.get().status === 'offline'
    show({ lastSyncedAt: Date.now(), ...(!isCutOff && { status: 'synced', error: null }) })
  }

  /** Sorts a failure as every step of sync does. True when the write is still to be done, later. */
  function report(uid: string, error: unknown, fallback: string, show: (changes: Partial<SyncState>) => void): boolean {
    if (isTransientNetworkError(error)) show({ status: 'offline', error: null })
    else if (isBlockedWriteError(error)) encryption.recoverFromBlockedWrite(uid, error)
    else {
      show({ status: 'error', error: shownText(error, fallback) })
      void track({ type: 'sync_event', kind: 'error', code: 'push_failed' })
      return false
    }
    return true
  }

  async function pushItem(
    clip: ClipboardItem,
    { handoff = false, throwOnSkip = false, flags = [] }: PushOptions = {},
  ): Promise<void> {
    if (isRecoveryCodeClip(clip.metadata)) return
    const account = flags.length > 0 && waitingAccount(context)
    if (account) {
      setPendingFlags(account, [{ hash: clip.hash, flags }], nameOfUse(getDeviceId(), Date.now()))
      addPendingPush(account, clip.id)
    }
    const uid = runningSync(context)?.userId
    if (!uid) return pushLater(clip)
    // Queued before the write, so that a quit in its middle leaves it for the next start.
    addPendingPush(uid, clip.id)
    if (isHeldBack()) return
    const show = showTo(uid)
    show({ status: 'syncing' })
    pushing.set(clip.id, (pushing.get(clip.id) ?? 0) + 1)
    const forget = () => {
      if (pushing.get(clip.id) === 1) removePendingPush(uid, clip.id)
    }
    try {
      await writeItemToCloud(clip, handoff)
      forget()
      if (!context.historyUpload.isCatchUpOwed()) setCatchUpWatermark(uid, Date.now() - UNSENT_MS)
      void session.registerDevice(uid)
      showSynced(show)
      void track({ type: 'sync_event', kind: 'push' })
    } catch (error) {
      if (error instanceof StorageSkippedError) {
        forget()
        show({ lastSyncedAt: Date.now(), status: 'synced' })
        console.warn(`[sync] skipped live push for ${clip.id}:`, error.message)
        context.callbacks().skipped({ id: clip.id, reason: error.message })
        if (throwOnSkip) throw error
      } else if (!report(uid, error, 'Sync failed', show)) forget()
    } finally {
      const others = pushing.get(clip.id)! - 1
      if (others > 0) pushing.set(clip.id, others)
      else pushing.delete(clip.id)
    }
  }

  /** A clip too large for the account still brings its description there: it can be found, though not pasted. */
  async function writeDescription(documents: CloudDocuments, uid: string, clip: ClipboardItem): Promise<void> {
    const clipId = (await reservations.find(documents, uid, clip.hash)) ?? clip.id
    const path = `${clipsOf(uid)}/${clipId}`
    const document = await documents.read(path)
    const found = document ? readClipDocument(document) : undefined
    // What went up while there was room for it stays.
    if (found && holdsClip(found)) return
    const fields = clipFields(
      { ...clip, preview: '', title: '' },
      {
        clipId,
        contentEventAt: clipShelfRecency(clip),
        content: '',
        metadata: { ...clip.metadata, storageSkipped: true },
      },
    )
    const { copyCount } = clip
    const flags = flagFields(clip, found, newsOf(uid, clip))
    await mergeClipboardDoc(documents, uid, clipId, { ...sealClip(context, uid, fields), ...flags, copyCount })
  }

  /** Writes what was found out about a clip. Returns whether the whole clip has to be written instead. */
  async function writeMetadata(uid: string, clip: ClipboardItem, force: boolean): Promise<boolean> {
    const { documents } = session.cloud!
    if (isLookAlikeKey(clip.hash)) return true
    const clipId = (await reservations.find(documents, uid, clip.hash)) ?? clip.id
    const path = `${clipsOf(uid)}/${clipId}`
    const document = await documents.read(path)
    if (!document) return true
    const found = readClipDocument(document)
    if (found.deletedAt !== null) return false

    const key = keyFor(context, uid)
    const e2eeKeyId = normalizeE2eeKeyId(context.held.keyId)
    if (found.enc ? !key || found.e2eeKeyId !== e2eeKeyId : encryption.accountRequiresEncryption(uid)) return true
    const opened = decryptCloudRow(found, key)
    if (!opened || !isGenuine(key, found)) return true
    const contentEventAt = copyTimeThere(key, found) || clipShelfRecency(clip)
    const formatting = formattingOnAllDevices(clip.metadata, opened, newsOf(uid, clip))
    const metadata = { ...withoutLocalMetadata(clip.metadata), ...formatting, contentEventAt }
    const { updatedAt, sourceApp } = clip
    // The device that copied the clip would take the change for its own otherwise.
    const written = { updatedAt, deviceId: getDeviceId() }
    if (!found.enc || !key) {
      const isKnown = Object.entries(metadata).every(([name, value]) => isDeepStrictEqual(found.metadata[name], value))
      if (isKnown && found.updatedAt === updatedAt && !force) return false
      await mergeClipboardDoc(documents, uid, clipId, { metadata, ...written })
      return false
    }
    const source = { sourceApp, deviceName: clip.metadata.deviceName || getDeviceName() }
    const whole = { ...mergeSensitiveIntoCloudMetadata(metadata, source), bond: bondOf(opened) }
    const sealed = encryptString(key, JSON.stringify(whole))
    await mergeClipboardDoc(documents, uid, clipId, { enc: { metadata: sealed }, e2eeKeyId, ...written })
    return false
  }

  /** Brings what was found out about a clip after its push to the account, without its content. */
  async function patchItemMetadata(clip: ClipboardItem, { silent = false, force = false } = {}): Promise<void> {
    // What cannot be read here would be missing there afterwards.
    if (isRecoveryCodeClip(clip.metadata) || library.isUnreadable(clip)) return
    const uid = runningSync(context)?.userId
    if (!uid) return force ? pushLater(clip) : undefined
    const wasPending = getPendingPushes(uid).includes(clip.id)
    addPendingPush(uid, clip.id)
    if (isHeldBack()) return
    const show = silent ? () => {} : showTo(uid)
    const forget = () => {
      if (!wasPending && !pushing.has(clip.id)) removePendingPush(uid, clip.id)
    }
    show({ status: 'syncing' })
    try {
      await whenWritten(clip.id)
      let isWholeNeeded = false
      await runAlone(clip.id, '', async () => {
        isWholeNeeded = await writeMetadata(uid, clip, force)
      })
      if (isWholeNeeded)
        await writeItemToCloud(clip).catch((error) => {
          if (!(error instanceof StorageSkippedError)) throw error
          return writeDescription(session.cloud!.documents, uid, clip)
        })
      forget()
      showSynced(show)
      void track({ type: 'sync_event', kind: 'push' })
    } catch (error) {
      if (!report(uid, error, 'Metadata sync failed', show)) forget()
    }
  }

  return {
    noteCopy({ id, type, hash, metadata }) {
      const account = isRecoveryCodeClip(metadata) ? null : waitingAccount(context)
      if (!account) return
      setUnsentCopy(account, hash)
      // The account hears of files before their clip is written.
      if (type !== 'file') unwritten.add(id)
    },
    forgetCopy({ id, hash }) {
      const account = waitingAccount(context)
      if (!account || !unwritten.delete(id)) return false
      removeUnsentCopy(account, hash, getUnsentCopy(account, hash) ?? 0)
      return true
    },
    contentsUnderWay() {
      const account = waitingAccount(context)
      const written = [...inflightWrites.keys()].flatMap((id) => library.getHashForId(id) ?? [])
      return new Set([...written, ...(account ? getUnsentCopies(account) : [])])
    },
    isOnItsWay: ({ id, hash }) =>
      unwritten.has(id) && Date.now() - (getUnsentCopy(session.user?.uid ?? '', hash) ?? 0) < UNSENT_MS,
    writeItemToCloud,
    whenWritten,
    pushItem,
    patchItemMetadata,
    async repairInflatedCloudTimestamps() {
      if (!getSettings().cloudSyncEnabled) return 0
      if (!runningSync(context)) await context.engine.enable()
      // Otherwise it would count as done.
      if (!runningSync(context)) throw new Error('Sync has not started yet.')
      return repairInflatedCloudTimestamps(context)
    },
  }
}
