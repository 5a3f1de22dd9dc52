import { setTimeout as pause } from 'node:timers/promises'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { tellLeftBehind } from '../../../packages/shared/files-left-behind.ts'
import {
  createHandoffEcho,
  HANDOFF_APPLY_WINDOW_MS,
  HANDOFF_LOCAL_COPY_GUARD_MS,
  matchesHandoffEcho,
  shouldApplyHandoff,
  type HandoffEcho,
  type HandoffEvent,
  type HandoffWatermark,
} from '../../../packages/shared/live-handoff.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { writeToClipboard } from '../../capture/clipboard/write-clipboard.ts'
import { computeClipHash } from '../../core/content-hash.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { Limiter } from '../../core/limiter.ts'
import { getSettings } from '../../core/settings-store.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { makeClipLocal } from './paste-clip.ts'

/** A copy can come by two ways: as the newest copy's event, and as a fresh clip of the history. */
const REPEAT_GUARD_MS = 8_000
/** A device that comes back gets all copies of the last minute at once: only the newest is meant for its clipboard. */
const LATE_MS = 3000
const BURST_MS = 250
const NOTICE_LETTERS = 80
/** Clipboard managers give a copy back at once. Later it is the user who copies the same text again. */
const GIVEN_BACK_MS = 2000
/** A clipboard that cannot be read looks new each time, and one that capture does not look at while it is paused. */
const MOST_LOOKS = 3

type RemoteCopiesDeps = Pick<
  CoreServices,
  'desktop' | 'library' | 'clipboard' | 'monitor' | 'syncEngine' | 'currentClip'
>

type Outcome = 'written' | 'there' | 'unwanted'

/**
 * A file's clip has the hash of the path that was copied, and keeps it when the file is edited and copied again. So does a
 * text that is copied with another link under it.
 */
const versionOf = ({ hash, metadata }: ClipboardItem) => hash + JSON.stringify([metadata.files, metadata.html])

/** By which capture knows a clip that lies on the clipboard: files of another device have paths of this one there. */
const hashThere = ({ type, content, hash }: ClipboardItem) => (type === 'file' ? computeClipHash(type, content) : hash)

/** What is dated later than this was noted before this computer's clock was put back, and says nothing any more. */
const unlessAhead = (at: number) => (at - Date.now() > HANDOFF_APPLY_WINDOW_MS ? 0 : at)

/** Puts the newest copy of the user's other devices on this clipboard, unless the user has something newer there. */
export function createRemoteCopies(deps: RemoteCopiesDeps) {
  const { desktop, clipboard, monitor, currentClip } = deps
  const inTurn = { event: new Limiter(1), history: new Limiter(1) }
  let notedCopyAt = 0
  let echo: (HandoffEcho & { deletedAt: number | null }) | null = null
  let watermark: (HandoffWatermark & { userId: string | null }) | null = null
  let last = { version: '', at: 0, copiedAt: 0 }
  let newestOffered = 0

  /** Also of a copy that the user's rules kept out of the library. */
  function lastLocalCopyAt(): number {
    const { lastHashFromOwnWrite, lastHashSeenAt } = clipboard.seen
    return Math.max(unlessAhead(notedCopyAt), lastHashFromOwnWrite ? 0 : unlessAhead(lastHashSeenAt))
  }
  const isRepeat = (clip: ClipboardItem) =>
    versionOf(clip) === last.version && Date.now() - unlessAhead(last.at) < REPEAT_GUARD_MS
  const isWanted = () => getSettings().cloudSyncEnabled && getSettings().autoCopyRemoteClipboard

  const hasUnseenCopy = () => clipboard.port.serial !== clipboard.seen.lastSerial

  async function isOnClipboard(clip: ClipboardItem): Promise<boolean> {
    // A copy of the user's that capture has yet to see must neither be lost nor be overwritten.
    if (hasUnseenCopy()) await monitor.captureNow()
    if (!clipboard.seen.isLastClipThere || hasUnseenCopy()) return false
    return clipboard.seen.wasClip({ ...clip, hash: hashThere(clip) })
  }

  /** What takes long, such as fetching files, goes first: the clipboard is asked again right before it is written. */
  async function put(found: ClipboardItem, copiedAt: number, isStillWanted: () => boolean): Promise<Outcome> {
    // The user may delete it while its files come. The same copy is then told of once more, by its event.
    const isDeleted = () => !deps.library.isLive(found.id)
    if (isDeleted()) return 'unwanted'
    const clip = await makeClipLocal(deps, found)
    return clipboard.runExclusively(async () => {
      // What lies there is known by its text alone.
      const isFormattedAnew = Boolean(clip.metadata.html) && versionOf(clip) !== last.version
      let isThere = await isOnClipboard(clip)
      // The user may copy something in this very moment.
      for (let looks = 1; looks < MOST_LOOKS && hasUnseenCopy(); looks++) isThere = await isOnClipboard(clip)
      const isWantedYet = !isDeleted() && isStillWanted() && copiedAt >= unlessAhead(last.copiedAt)
      if (isThere && isWantedYet && isFormattedAnew) isThere = false
      if (!isThere && !isWantedYet) return 'unwanted'
      if (!isThere) {
        const { pasteWithoutFormatting: plainTextOnly } = getSettings()
        const hash = hashThere(clip)
        echo = {
          ...createHandoffEcho({ eventId: '', hash }, Date.now(), GIVEN_BACK_MS),
          deletedAt: deps.library.getToldDeletion(hash),
        }
        if (!(await writeToClipboard(clipboard, clip, { plainTextOnly }))) return 'unwanted'
      }
      // A clock that goes ahead must not keep the copies of all other devices away.
      last = {
        version: versionOf(clip),
        at: Date.now(),
        copiedAt: Math.max(Math.min(copiedAt, Date.now()), unlessAhead(last.copiedAt)),
      }
      currentClip.setCurrentClipboardId(clip.id)
      return isThere ? 'there' : 'written'
    })
  }

  function tellUser({ metadata, preview }: ClipboardItem): void {
    const lacks = tellLeftBehind(metadata)
    if (!(getSettings().notifyOnRemoteCopy || lacks) || !desktop.dialogs.noticesSupported) return
    const device = metadata.deviceName || metadata.syncedFrom || 'another device'
    const text = [...preview].slice(0, NOTICE_LETTERS).join('')
    void desktop.dialogs.notify({
      title: 'Vellumate — Universal Clipboard',
      body: `Copied from ${device}: ${text}${lacks ? `\n${lacks}` : ''}`,
    })
  }

  const logLatency = (facts: object) => console.log('[handoff-latency]', JSON.stringify(facts))

  async function applyEvent(clip: ClipboardItem, event: HandoffEvent): Promise<void> {
    // Each account counts its events by itself.
    const handled = watermark?.userId === deps.syncEngine.getState().userId ? watermark : null
    const mayApply = () =>
      isWanted() &&
      shouldApplyHandoff(event, { deviceId: getDeviceId(), watermark: handled, localCopyAt: lastLocalCopyAt() })
    if (!mayApply() || clip.metadata.sensitive || isUnproven(clip.hash) || isRepeat(clip)) return
    if ((await put(clip, event.capturedAt, mayApply)) !== 'written') return
    const { seq, capturedAt } = event
    logLatency({ checkpoint: 'applied', seq, capturedAt, appliedAt: Date.now() })
    tellUser(clip)
  }

  async function applyFresh(clip: ClipboardItem, copiedAt: number, mayApply: () => boolean): Promise<void> {
    if (Date.now() - copiedAt > LATE_MS) await pause(BURST_MS)
    if (!mayApply()) return
    const outcome = await inTurn.history.run(() => put(clip, copiedAt, mayApply))
    if (outcome !== 'written') return
    logLatency({ checkpoint: 'applied-via-history', contentEventAt: copiedAt, appliedAt: Date.now() })
    tellUser(clip)
  }

  return {
    /** The user has put something on the clipboard here: for a moment no other device's copy replaces it. */
    noteLocalCopy() {
      notedCopyAt = Date.now()
      // What comes now was not given back: the user has copied it again.
      echo = null
    },

    /**
     * What another program gives back of a remote copy, as clipboard managers do, is no copy of the user's. Where the clip
     * was deleted since, it is: the account has to hear of it.
     */
    isRemoteEcho: ({ hash }: Pick<ClipboardItem, 'hash'>) =>
      matchesHandoffEcho(echo, { hash }) && deps.library.getToldDeletion(hash) === echo?.deletedAt,

    /** Resolves to whether nothing more is to be done about the event. */
    applyHandoffAutoCopy: (clip: ClipboardItem, event: HandoffEvent): Promise<boolean> =>
      inTurn.event.run(async () => {
        try {
          await applyEvent(clip, event)
          watermark = { ...event, userId: deps.syncEngine.getState().userId }
          return true
        } catch (error) {
          console.warn('[auto-copy] a copy from another device failed:', (error as Error).message)
          return false
        }
      }),

    /** For a copy whose event was missed. */
    maybeAutoCopyFromHistory(clip: ClipboardItem): void {
      const copiedAt = clipShelfRecency(clip)
      const mayApply = () => {
        const now = Date.now()
        const localCopyAt = lastLocalCopyAt()
        return (
          isWanted() &&
          // A clip that is dated ahead comes from another clock, and may be of last week.
          Math.abs(now - copiedAt) <= HANDOFF_APPLY_WINDOW_MS &&
          now - localCopyAt >= HANDOFF_LOCAL_COPY_GUARD_MS &&
          // A clip that was only pinned elsewhere is older than what the user copied here since.
          copiedAt >= Math.max(localCopyAt, unlessAhead(last.copiedAt), unlessAhead(newestOffered)) &&
          !isRepeat(clip)
        )
      }
      const { sensitive, transferPending, deviceId } = clip.metadata
      // Files that are still on their way here are told of again when they have arrived.
      if (sensitive || isUnproven(clip.hash) || transferPending || deviceId === getDeviceId() || !mayApply()) return
      newestOffered = copiedAt
      applyFresh(clip, copiedAt, mayApply).catch((error: Error) =>
        console.warn('[auto-copy-history] pipeline failed:', error.message),
      )
    },
  }
}

export type RemoteCopies = ReturnType<typeof createRemoteCopies>
