import { setTimeout as pause } from 'node:timers/promises'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { readClipDocument } from '../../../packages/shared/cloud-clip-document.ts'
import {
  createHandoffEventId,
  type HandoffEvent,
  isHandoffNewer,
  shouldPublishHandoff,
} from '../../../packages/shared/live-handoff.ts'
import { getDeviceId, getDeviceName } from '../../core/device-identity.ts'
import {
  getHandoffWatermark,
  getProvenHandoff,
  setHandoffWatermark,
  setProvenHandoff,
} from '../../core/sync-progress.ts'
import { decryptCloudRow } from '../../crypto/cloud-documents.ts'
import { normalizeE2eeKeyId } from '../../crypto/envelopes.ts'
import {
  isCopyEventMeant,
  isPlaceOfEventMeant,
  sealCopyEvent,
  sealPlaceOfEvent,
} from '../../crypto/readable-documents.ts'
import { isRecoveryCodeClip } from '../../../packages/shared/recovery-clip.ts'
import { type CloudDocument, type DocumentSnapshot, SERVER_TIME } from '../../cloud/cloud.ts'
import { clockBehind } from '../../cloud/server-clock.ts'
import { storeCloudClip } from '../receiving/received-clip.ts'
import { type Listening, type LiveHandoff, runningSync, type SyncContext } from '../sync-context.ts'

/** The one document that always describes the account's newest copy. */
interface PublishedCopy extends HandoffEvent {
  clipId: string
  publishedAt: number
  /** The server's time of the event; 0 in those of older versions. */
  writtenAt: number
  proof: unknown
  placeProof: unknown
}

/** A clip can arrive a moment after its event, and a clipboard can be busy. */
const RETRY_AFTER_MS = [400, 800]
/** An event that seems to have been under way for longer, or to come from the future, was late or dated by another clock. */
const LONGEST_WAY_MS = 5000

const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise)

function readEvent({ fields }: CloudDocument): PublishedCopy | null {
  const { eventId, seq, clipId, hash, deviceId } = fields
  if (typeof eventId !== 'string' || typeof seq !== 'number' || typeof clipId !== 'string' || typeof hash !== 'string')
    return null
  return {
    eventId,
    seq,
    clipId,
    hash,
    deviceId: typeof deviceId === 'string' ? deviceId : '',
    capturedAt: numberOr(fields.capturedAt, 0),
    publishedAt: numberOr(fields.publishedAt, 0),
    writtenAt: numberOr(fields.writtenAt, 0),
    proof: fields.proof,
    placeProof: fields.placeProof,
  }
}

async function untilSome<Answer>(step: () => Promise<Answer>): Promise<Answer> {
  for (const ms of RETRY_AFTER_MS) {
    const answer = await step()
    if (answer) return answer
    await pause(ms)
  }
  return step()
}

const logLatency = (facts: Record<string, unknown>) => console.log('[handoff-latency]', JSON.stringify(facts))

const PHONES = /^(?:ios|android|mobile)$/
const COMPUTERS = /^(?:darwin|win32|linux)$/

/** A name that speaks of a computer and a platform that is a phone's, or the other way round. */
function isMisattributed(deviceName: string, platform: unknown): boolean {
  const name = deviceName.toLowerCase()
  const saysPhone = /iphone|android|mobile|ipad/.test(name)
  const saysComputer = /mac|win|linux/.test(name)
  return (saysComputer && PHONES.test(String(platform))) || (saysPhone && COMPUTERS.test(String(platform)))
}

export function createLiveHandoff(context: SyncContext): LiveHandoff {
  const { library, held, encryption, callbacks } = context

  /** The clip that an event names, fetched when it is not here yet. */
  async function resolveHandoffItem(listening: Listening, event: PublishedCopy): Promise<ClipboardItem | null> {
    if (!listening.isCurrent()) return null
    if (library.getHashForId(event.clipId) === event.hash && library.isLive(event.clipId))
      return library.getItem(event.clipId)
    const document = await listening.cloud.documents.read(`users/${listening.userId}/clipboard/${event.clipId}`)
    if (!document || !listening.isCurrent()) return null
    const clip = readClipDocument(document)
    if (clip.deletedAt !== null || clip.hash !== event.hash) return null
    const opened = decryptCloudRow(clip, held.key)
    if (!opened) return null
    const { devicePlatform } = opened.metadata
    if (isMisattributed(opened.deviceName, devicePlatform))
      console.warn(
        '[sync] device attribution mismatch:',
        JSON.stringify({
          envelopeDeviceName: opened.deviceName,
          envelopeDeviceId: clip.deviceId,
          clipDevicePlatform: devicePlatform,
          clipId: event.clipId,
        }),
      )
    return storeCloudClip(context, clip, {
      updatedAt: clip.updatedAt,
      metadata: { handoffEventId: event.eventId, handoffSeq: event.seq },
    })
  }

  /**
   * When the copy was made, by this device's clock. The other one may be wrong by years, but it knows how old the copy was
   * when the event went out, and the server when that was.
   */
  async function copiedAtHere({ cloud, userId }: Listening, event: PublishedCopy, receivedAt: number): Promise<number> {
    const { capturedAt, publishedAt, writtenAt, seq } = event
    if (writtenAt === 0 || Math.abs(receivedAt - publishedAt) <= LONGEST_WAY_MS) return capturedAt
    // Without the key somebody could tell an old event again, as one of this moment.
    if (held.key && !(seq > getProvenHandoff(userId) && isPlaceOfEventMeant(held.key, event))) return capturedAt
    // The server may not say it now: after it was full, the client library writes nothing for a minute.
    const behind = context.clockBehind || (await clockBehind({ documents: cloud.documents, userId }))
    return writtenAt - behind - (publishedAt - capturedAt)
  }

  /** Whether nothing more is to be done about the event. */
  async function handle(listening: Listening, event: PublishedCopy, receivedAt: number): Promise<boolean> {
    const [clip, capturedAt] = await Promise.all([
      untilSome(() => resolveHandoffItem(listening, event)),
      copiedAtHere(listening, event, receivedAt),
    ])
    return !!clip && listening.isCurrent() && untilSome(() => callbacks().remoteCopy(clip, { ...event, capturedAt }))
  }

  function noteHandled(userId: string, event: PublishedCopy): void {
    setHandoffWatermark(userId, event)
    if (held.key && isPlaceOfEventMeant(held.key, event)) setProvenHandoff(userId, event.seq)
  }

  const publishHandoff: LiveHandoff['publishHandoff'] = async (
    clip,
    clipId,
    contentChanged,
    capturedAt,
    storagePath = null,
  ) => {
    const { cloud, user } = context.session
    if (!contentChanged || !cloud || !user || !shouldPublishHandoff(capturedAt) || isRecoveryCodeClip(clip.metadata))
      return
    // Nothing about a copy leaves an encrypted account's device in the clear.
    if (!held.key && encryption.accountRequiresEncryption(user.uid)) return
    const { key } = held
    const deviceId = getDeviceId()
    const path = `users/${user.uid}/handoff/active`
    const copied = { eventId: createHandoffEventId(deviceId, capturedAt), clipId, hash: clip.hash, capturedAt }
    const fields = {
      ...copied,
      type: clip.type,
      deviceId,
      deviceName: key ? '' : getDeviceName(),
      writtenAt: SERVER_TIME,
      storagePath,
      e2eeKeyId: key ? normalizeE2eeKeyId(held.keyId) : null,
      proof: key && sealCopyEvent(key, copied),
    }
    await cloud.documents.transaction(async (transaction) => {
      const before = await transaction.read(path)
      const seq = numberOr(before?.fields.seq, 0) + 1
      const placeProof = key && sealPlaceOfEvent(key, { ...copied, seq })
      transaction.write({ kind: 'set', path, fields: { ...fields, seq, placeProof, publishedAt: Date.now() } })
    })
    logLatency({ checkpoint: 'cloud-committed', capturedAt, committedAt: Date.now() })
  }

  return {
    publishHandoff,

    async publishCopyEvent(clip) {
      const running = runningSync(context)
      if (!running || library.staysHere(clip.id, running.userId)) return
      try {
        const { documents } = running.cloud
        const reservation = await documents.read(`users/${running.userId}/clip_hashes/${clip.hash}`)
        const clipId = reservation?.fields.clipId
        if (typeof clipId !== 'string' || !clipId) return await context.push.pushItem(clip, { handoff: true })
        const { storagePath } = clip.metadata
        await publishHandoff(clip, clipId, true, Date.now(), typeof storagePath === 'string' ? storagePath : null)
      } catch (error) {
        console.warn('[handoff] explicit copy publish failed:', (error as Error).message)
      }
    },

    startListening(listening) {
      const { userId, cloud } = listening
      let isInitial = true
      let inFlight: string | null = null

      async function next({ document, fromCache }: DocumentSnapshot): Promise<void> {
        if (!listening.isCurrent()) return
        const event = document && readEvent(document)
        if (!event) {
          if (document || !fromCache) isInitial = false
          return
        }
        const receivedAt = Date.now()
        // What was there already when listening began is no copy of this moment.
        if (isInitial || event.deviceId === getDeviceId()) {
          isInitial = false
          return noteHandled(userId, event)
        }
        // A new copy of an older program still comes with the history.
        if (!isCopyEventMeant(held.key, event, event.proof)) return
        if (event.eventId === inFlight || !isHandoffNewer(event, getHandoffWatermark(userId))) return
        const { seq, capturedAt, publishedAt } = event
        logLatency({ checkpoint: 'received', seq, capturedAt, publishedAt, receivedAt })
        inFlight = event.eventId
        try {
          // A newer one may have overtaken it.
          if ((await handle(listening, event, receivedAt)) && isHandoffNewer(event, getHandoffWatermark(userId)))
            noteHandled(userId, event)
        } catch (error) {
          console.warn('[handoff] could not resolve remote clip:', (error as Error).message)
        } finally {
          if (inFlight === event.eventId) inFlight = null
        }
      }
      return cloud.documents.watchDocument(
        `users/${userId}/handoff/active`,
        (snapshot) => void next(snapshot),
        (error) => console.warn('[handoff] listener failed:', error.message),
        { includeMetadataChanges: true },
      )
    },
  }
}
