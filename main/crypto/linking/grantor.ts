import {
  DEVICE_REQUEST_PROTOCOL,
  DEVICE_REQUEST_TTL_MS,
  E2EE_PASSWORD_ONLY_ERROR,
} from '../../../packages/shared/device-linking.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import type { DeviceApproval } from '../../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { shownText } from '../../core/shown-text.ts'
import type { CloudDocument, CloudFields, Unsubscribe } from '../../cloud/cloud.ts'
import { readServerClock, type ServerClock } from '../../cloud/server-clock.ts'
import { type CryptoContext, isSignedIn, signedIn, type SignedIn } from '../crypto-context.ts'
import type { SyncKey } from '../encryption.ts'
import { computeKeyCheck, normalizeE2eeKeyId } from '../envelopes.ts'
import {
  assessDeviceRequest,
  bindGrantorOffer,
  type GrantorOffer,
  isDeviceRequestFlood,
  keyPath,
  refusalToApprove,
  type RequestAssessment,
  requestPath,
  requestsOf,
  wrapSyncKeyForHandoffWithKeypair,
} from './device-approval.ts'
import { generateHandoffKeypair } from './x25519.ts'

const REFRESH_MS = 30_000
const MAX_NAME = 120
const MAX_PLATFORM = 32

const refuse = (error: string) => ({ ok: false, error }) as const
const SIGN_IN = refuse('Sign in first')

type HeldOffer = GrantorOffer & { privateKey: Buffer }

const APPROVALS = {
  ready: 'ready',
  legacy: 'legacy',
  'offered-elsewhere': 'elsewhere',
  'needs-review': 'review',
  'awaiting-requester': 'waiting',
} as const

function approvalOf(
  { id, fields }: CloudDocument,
  offer: HeldOffer | undefined,
  assessment: Exclude<RequestAssessment, { status: 'expired' | 'invalid' }>,
): DeviceApproval {
  // Shows the request as it was when this device offered the key: the document may have been changed since.
  const { deviceName, platform, createdAt } = offer ?? fields
  const since = offer ? offer.publishedAt : Number(createdAt)
  return {
    id,
    deviceName: textOf(deviceName).slice(0, MAX_NAME) || 'Unknown device',
    platform: typeof platform === 'string' ? platform.slice(0, MAX_PLATFORM) : 'unknown',
    pubKey: textOf(fields.pubKey),
    createdAt: Number(createdAt),
    expiresAt: since + DEVICE_REQUEST_TTL_MS,
    approval: APPROVALS[assessment.status as keyof typeof APPROVALS],
    code: assessment.status === 'ready' ? assessment.code : null,
  }
}

/** This device as one that has the account's key, towards those that ask for it. Only the user's "Allow" hands it over. */
export function createGrantor(context: CryptoContext) {
  const { sync, keyFile } = context
  let latest: CloudDocument[] = []
  const offers = new Map<string, HeldOffer>()
  const inFlight = new Set<string>()
  const elsewhere = new Set<string>()
  let stopWatching: Unsubscribe | undefined
  let refreshes: NodeJS.Timeout | undefined

  /** The server dates the requests; null until there is one to judge. */
  let clock: ServerClock | null = null
  let isAskingTime = false
  const serverNow = () => Date.now() + (clock?.behind ?? 0)

  function assess(id: string, request: CloudFields, now = serverNow()): RequestAssessment {
    const offer = offers.get(id) ?? null
    return assessDeviceRequest(id, request, offer, offer?.grantorPub ?? (elsewhere.has(id) ? 'elsewhere' : null), now)
  }

  function remove({ documents, userId }: SignedIn, id: string): void {
    // The next reader finds it expired anyway.
    for (const path of [keyPath(userId, id), requestPath(userId, id)]) documents.delete(path).catch(() => {})
  }

  async function askTime(account: SignedIn): Promise<void> {
    isAskingTime = true
    clock = await readServerClock(account)
    isAskingTime = false
    if (isSignedIn(context, account.userId)) judgeRequests(account)
  }

  function refreshDeviceApprovals(userId: string): void {
    const account = signedIn(context)
    if (account?.userId !== userId) return
    if (latest.length === 0 || clock?.isRight()) judgeRequests(account)
    else if (!isAskingTime) void askTime(account)
  }

  function judgeRequests(account: SignedIn): void {
    const { userId } = account
    const now = serverNow()
    const approvals = latest.flatMap((request): DeviceApproval[] => {
      const { id, fields } = request
      const offer = offers.get(id)
      const assessment = assess(id, fields, now)
      if (assessment.status === 'expired' || (assessment.status === 'invalid' && offer)) {
        offers.delete(id)
        // By a wrong clock a good request looks expired.
        if (clock?.isRight()) remove(account, id)
        return []
      }
      if (assessment.status === 'invalid') return []
      // From now on another number, or none, ends the request.
      if (assessment.status === 'ready' && offer) offer.revealedNonce ??= assessment.nonce
      const approval = approvalOf(request, offer, assessment as Parameters<typeof approvalOf>[2])
      return [{ ...approval, expiresAt: approval.expiresAt - (clock?.behind ?? 0) }]
    })
    const mayGrant = !refusalToApprove({ key: sync.held.key, isPasswordOnly: keyFile.isPasswordOnly(userId) })
    sync.published.emitState({
      pendingDeviceApprovals: mayGrant ? approvals : [],
      deviceRequestFlood: mayGrant && isDeviceRequestFlood(approvals),
    })
  }

  function stopListeningDeviceRequests(): void {
    stopWatching?.()
    stopWatching = undefined
    clearInterval(refreshes)
    latest = []
    offers.clear()
    elsewhere.clear()
  }

  /** The key to hand over, as it is now; a result says why there is none. */
  function keyToGrant(
    userId: string,
    floodText: string,
  ): { key: SyncKey; keyId: string } | { ok: false; error: string } {
    const { keyId, owner } = sync.held
    const key = owner === userId ? sync.held.key : null
    const refusal = refusalToApprove({ key, isPasswordOnly: keyFile.isPasswordOnly(userId) })
    if (refusal) return refuse(refusal)
    if (sync.published.get().deviceRequestFlood) return refuse(floodText)
    return { key: key!, keyId }
  }

  async function offer(account: SignedIn, request: CloudDocument, granted: { key: SyncKey; keyId: string }) {
    const { id, fields } = request
    const { userId, documents } = account
    const { privateKey, publicKey } = generateHandoffKeypair()
    const keyCheck = computeKeyCheck(granted.key, userId, granted.keyId)
    const grantorPub = publicKey.toString('base64')
    const bound = bindGrantorOffer(fields, { requestId: id, grantorPub, keyCheck, keyId: granted.keyId }, serverNow())
    if (!bound) return refuse('This request is malformed or expired.')
    const isOurs = await documents.transaction(async (transaction) => {
      const present = await transaction.read(keyPath(userId, id))
      // Our own: the answer to a first try was lost.
      if (present) return present.fields.grantorPub === grantorPub
      const keyId = normalizeE2eeKeyId(granted.keyId)
      const offered = { grantorPub, offer: true, keyCheck, keyId, createdAt: Date.now() }
      transaction.write({ kind: 'set', path: keyPath(userId, id), fields: offered })
      return true
    })
    if (isOurs) offers.set(id, { ...bound, privateKey })
    else elsewhere.add(id)
    return isOurs ? ({ ok: true } as const) : refuse('Another device is already handling this request.')
  }

  async function reviewDeviceRequest(id: string): Promise<IpcResult> {
    const account = signedIn(context)
    if (!account) return SIGN_IN
    const { userId } = account
    const flood = 'Several devices are asking at once. Decline them all, then add your device again.'
    const granted = keyToGrant(userId, flood)
    if ('ok' in granted) return granted
    if (offers.has(id)) return { ok: true }
    if (offers.size > 0 || inFlight.size > 0) return refuse('Finish or decline the other request first.')
    const request = latest.find((one) => one.id === id)
    if (!request) return refuse('This device is no longer waiting')
    if (assess(id, request.fields).status !== 'needs-review')
      return refuse('This request can’t be reviewed from this computer.')
    inFlight.add(id)
    try {
      return await offer(account, request, granted)
    } catch (error) {
      return refuse(shownText(error, 'Could not start the approval'))
    } finally {
      inFlight.delete(id)
      refreshDeviceApprovals(userId)
    }
  }

  async function approveDeviceRequest(id: string, displayedCode: string): Promise<IpcResult> {
    const account = signedIn(context)
    if (!account) return SIGN_IN
    const { userId, documents } = account
    const granted = keyToGrant(userId, 'Several devices are asking at once — decline them all.')
    if ('ok' in granted) return granted
    const { key, keyId } = granted
    const held = offers.get(id)
    if (!held) return refuse('This request can’t be approved from this device. Ask the other device to try again.')

    const request = await documents.read(requestPath(userId, id)).catch(() => null)
    if (!request) return refuse('This device is no longer waiting')
    // All that was true before may have changed while the request was read.
    if (isSignedIn(context, userId) && keyFile.isPasswordOnly(userId)) return refuse(E2EE_PASSWORD_ONLY_ERROR)
    if (!isSignedIn(context, userId) || !sync.held.key?.equals(key))
      return refuse('Encryption state changed on this computer — try again.')
    const assessment = assess(id, request.fields)
    if (assessment.status === 'expired') return refuse('This request expired. Ask the other device to try again.')
    if (assessment.status !== 'ready' || offers.get(id) !== held)
      return refuse('This request changed or isn’t ready — decline it and try again.')
    if (!displayedCode || displayedCode !== assessment.code)
      return refuse('The code changed while you were looking at it. Decline and try again.')
    if (held.keyCheck !== computeKeyCheck(key, userId, keyId))
      return refuse('This computer’s encryption key changed — decline and try again.')
    try {
      const requesterPub = Buffer.from(held.requesterPub, 'base64')
      const { grantorPub, wrapped } = wrapSyncKeyForHandoffWithKeypair(requesterPub, key, held.privateKey)
      if (grantorPub !== held.grantorPub) return refuse('Approval key mismatch — try again.')
      const grant = { grantorPub, wrapped, keyId: normalizeE2eeKeyId(held.keyId), keyCheck: held.keyCheck }
      await documents.set(keyPath(userId, id), { ...grant, createdAt: Date.now() })
    } catch (error) {
      return refuse(shownText(error, 'Could not approve device'))
    }
    offers.delete(id)
    documents.delete(requestPath(userId, id)).catch(() => {})
    const name = JSON.stringify(held.deviceName)
    console.log(`[e2ee-handoff] approved device request ${id} (${name}) after code check`)
    return { ok: true }
  }

  async function denyDeviceRequest(id: string): Promise<IpcResult> {
    const account = signedIn(context)
    if (!account) return SIGN_IN
    const { userId, documents } = account
    offers.delete(id)
    try {
      await documents.set(keyPath(userId, id), { denied: true, createdAt: Date.now() })
    } catch (error) {
      return refuse(shownText(error, 'Could not deny device'))
    }
    documents.delete(requestPath(userId, id)).catch(() => {})
    return { ok: true }
  }

  return {
    reviewDeviceRequest,
    approveDeviceRequest,
    denyDeviceRequest,
    stopListeningDeviceRequests,

    async denyAllDeviceRequests(): Promise<IpcResult> {
      if (!signedIn(context)) return SIGN_IN
      const answers = await Promise.all(latest.map(({ id }) => denyDeviceRequest(id)))
      return answers.find(({ ok }) => !ok) ?? { ok: true }
    },

    startListeningDeviceRequests(userId: string): void {
      const account = signedIn(context)
      if (!account) return
      stopWatching?.()
      stopWatching = account.documents.watchQuery(
        { collection: requestsOf(userId), where: [['protocol', '==', DEVICE_REQUEST_PROTOCOL]] },
        ({ documents }) => {
          latest = documents
          const ids = new Set(documents.map(({ id }) => id))
          for (const known of [...offers.keys(), ...elsewhere])
            if (!ids.has(known)) {
              offers.delete(known)
              elsewhere.delete(known)
            }
          refreshDeviceApprovals(userId)
        },
        (error) => console.warn('[e2ee-handoff] requests of other devices cannot be watched:', error.message),
      )
      clearInterval(refreshes)
      // Codes and ages are judged again also while no document changes.
      refreshes = setInterval(() => refreshDeviceApprovals(userId), REFRESH_MS).unref()
    },
  }
}
