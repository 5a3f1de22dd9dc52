import { randomBytes } from 'node:crypto'
import {
  DEVICE_REQUEST_PROTOCOL,
  DEVICE_REQUEST_TTL_MS,
  formatSasCode,
} from '../../../packages/shared/device-linking.ts'
import type { SyncState } from '../../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { getDeviceName } from '../../core/device-identity.ts'
import { Limiter } from '../../core/limiter.ts'
import { shownText } from '../../core/shown-text.ts'
import type { CloudFields, CloudWrite, Unsubscribe } from '../../cloud/cloud.ts'
import { clockBehind } from '../../cloud/server-clock.ts'
import { type CryptoContext, isSignedIn, signedIn, type SignedIn, startSync } from '../crypto-context.ts'
import type { SyncKey } from '../encryption.ts'
import { computeKeyCheck, keyCheckEquals, normalizeE2eeKeyId } from '../envelopes.ts'
import { acceptKeyCandidate, trustFor } from '../key-gate.ts'
import { keyIdOf, type Keywrap, keywrapPath } from '../keywrap.ts'
import { LOCKED } from '../load-decision.ts'
import { decideKeyAcceptance, e2eeBlockWarning, evaluateE2eeTrust, observeKeywrap } from '../trust.ts'
import {
  keyPath,
  nextRequesterStep,
  requestPath,
  type RevealedOffer,
  SAS_NONCE_BYTES,
  sasNonceCommitment,
  unwrapHandoffSyncKey,
} from './device-approval.ts'
import { generateHandoffKeypair } from './x25519.ts'

/** Tripled before each new request, whatever ended the last: a cloud that plays with codes gets few tries. */
const FIRST_BACK_OFF_MS = 2000
const MAX_BACK_OFF_MS = 60_000
/** From the code on, the other device's answer and the user's have to come within this time. */
const AFTER_REVEAL_MS = 4 * 60_000
const MAX_NAME = 120

const DECLINED = 'Approval was declined. Use Retry in Settings, or enter your recovery code.'
const KEY_CHANGED = 'The account encryption key changed — try again.'
const SIGNED_OUT = 'You signed out or switched accounts — try again.'

/** How a request ended. Only after "restart" does the next one follow by itself. */
type Outcome = 'done' | 'denied' | 'restart' | 'nothing-to-ask-for' | 'stopped'
const refuse = (error: string) => ({ ok: false, error }) as const

const newRequestId = () =>
  randomBytes(12)
    .toString('base64url')
    .replace(/[^A-Za-z0-9]/g, '')

/** One request to the account's other devices, until its end. */
interface Attempt {
  account: SignedIn
  requestId: string
  /** What the account's key must be committed to, where this device knows it. */
  expectedKeyCheck: string | null
  privateKey: Buffer
  publicKey: Buffer
  nonce: Buffer
  /** The offer that the shown code covers. */
  bound: RevealedOffer | null
  code: string | null
  /** Came from the other device, and waits for the user to say that the codes were the same. */
  delivered: SyncKey | null
  isAnswered: boolean
  /** Answers are looked at one after another. */
  turns: Limiter
  stopWatching?: Unsubscribe
  timers: NodeJS.Timeout[]
  hasEnded: boolean
}

const takeBack = (userId: string, requestId: string): CloudWrite[] =>
  [requestPath(userId, requestId), keyPath(userId, requestId)].map((path) => ({ kind: 'delete', path }))

/** This device as one without the account's key, which asks the others for it for as long as it is locked. */
export function createRequester(context: CryptoContext) {
  const { sync, requests } = context
  const emit = (changes: Partial<SyncState>) => sync.published.emitState(changes)
  const hasKey = () => sync.held.key !== null
  let active: Attempt | null = null
  /** Until the next request. */
  let pause: NodeJS.Timeout | undefined
  /** Somebody said no: only the user starts it again. */
  let isDeclined = false
  /** Outlives a single watch: restarts of sync bring no earlier request. */
  let backOff = FIRST_BACK_OFF_MS
  let nextRequestAt = 0

  const readKeywrap = async ({ documents, userId }: SignedIn): Promise<Keywrap | null> =>
    (await documents.read(keywrapPath(userId)))?.fields ?? null

  /** Whether the account may have this key, as far as this device can tell before it takes it. */
  function isAcceptable(userId: string, key: SyncKey, keyId: string, keywrap: Keywrap | null): boolean {
    if (!keywrap || normalizeE2eeKeyId(keywrap.keyId) !== normalizeE2eeKeyId(keyId)) return false
    const record = observeKeywrap(trustFor(context, userId), keywrap)
    const candidateKeyCheck = computeKeyCheck(key, userId, keyIdOf(keywrap))
    return decideKeyAcceptance({ record, keywrap, candidateKeyCheck, source: 'handoff', passwordOnly: false }).accept
  }

  function hideCode(): void {
    const { handoffCode, handoffConfirm } = sync.published.get()
    if (handoffCode || handoffConfirm) emit({ handoffCode: null, handoffConfirm: null })
  }

  function end(attempt: Attempt, outcome: Outcome): void {
    if (attempt.hasEnded) return
    attempt.hasEnded = true
    active = null
    attempt.stopWatching?.()
    attempt.timers.forEach(clearTimeout)
    const { documents, userId } = attempt.account
    documents.writeAll(takeBack(userId, attempt.requestId)).catch(() => {}) // The next request does it otherwise.
    hideCode()
    if (outcome === 'denied') {
      isDeclined = true
      emit({ error: DECLINED })
    }
    if (outcome !== 'restart' && outcome !== 'nothing-to-ask-for') return
    backOff = Math.min(MAX_BACK_OFF_MS, backOff * 3)
    nextRequestAt = Date.now() + backOff
    if (outcome === 'restart') askInTime()
    // The server itself says that the account has no key document: a start of sync decides what that means.
    else startSync(context)
  }

  function refuseKey(attempt: Attempt, error: string): void {
    end(attempt, 'restart')
    emit({ error })
  }

  const endAfter = (attempt: Attempt, ms: number) =>
    attempt.timers.push(setTimeout(() => end(attempt, 'restart'), ms).unref())

  function askInTime(): void {
    const wait = nextRequestAt - Date.now()
    if (wait <= 0) return void ask()
    pause = setTimeout(() => {
      pause = undefined
      void ask()
    }, wait).unref()
  }

  async function ask(): Promise<void> {
    const account = signedIn(context)
    if (!account || hasKey()) return
    const attempt: Attempt = {
      account,
      requestId: newRequestId(),
      expectedKeyCheck: null,
      ...generateHandoffKeypair(),
      nonce: randomBytes(SAS_NONCE_BYTES),
      bound: null,
      code: null,
      delivered: null,
      isAnswered: false,
      turns: new Limiter(1),
      timers: [],
      hasEnded: false,
    }
    active = attempt
    try {
      await send(attempt)
    } catch (error) {
      console.warn('[e2ee-handoff] locked device request failed:', (error as Error).message)
      end(attempt, 'restart')
    }
  }

  async function send(attempt: Attempt): Promise<void> {
    const { account, requestId, publicKey, nonce } = attempt
    const { documents, userId } = account
    const keywrap = await readKeywrap(account)
    if (!keywrap) return end(attempt, 'nothing-to-ask-for')
    const verdict = evaluateE2eeTrust(observeKeywrap(trustFor(context, userId), keywrap), keywrap)
    if (verdict.state !== 'encrypted') return end(attempt, 'restart')
    attempt.expectedKeyCheck = verdict.expectedKeyCheck
    const createdAt = Date.now() + (await clockBehind(account))
    if (attempt.hasEnded) return
    // An earlier run may have ended without a word. Two requests at once would look like an attack.
    const { id: earlier } = requests.get(userId)
    requests.set(userId, { id: requestId })
    const fields = {
      deviceName: getDeviceName().slice(0, MAX_NAME),
      platform: process.platform,
      pubKey: publicKey.toString('base64'),
      createdAt,
      sasCommit: sasNonceCommitment(nonce),
      protocol: DEVICE_REQUEST_PROTOCOL,
    }
    await documents.writeAll([
      ...(earlier ? takeBack(userId, earlier) : []),
      { kind: 'set', path: requestPath(userId, requestId), fields },
    ])
    if (attempt.hasEnded) return documents.writeAll(takeBack(userId, requestId))
    endAfter(attempt, DEVICE_REQUEST_TTL_MS)
    attempt.stopWatching = documents.watchDocument(
      keyPath(userId, requestId),
      ({ document }) => void attempt.turns.run(() => follow(attempt, document?.fields ?? null)),
      (error) => console.warn('[e2ee-handoff] the answer cannot be watched:', error.message),
    )
  }

  async function follow(attempt: Attempt, keyDocument: CloudFields | null): Promise<void> {
    if (attempt.hasEnded || attempt.delivered) return
    try {
      const step = nextRequesterStep({ ...attempt, requesterPub: attempt.publicKey, keyDocument })
      if (step.step === 'reveal') await reveal(attempt, step.offer, step.code)
      else if (step.step === 'grant') await receive(attempt, step.offer, step.wrapped)
      else if (step.step === 'mismatch')
        refuseKey(
          attempt,
          'The approving device offered a different encryption key than this computer trusts — refused.',
        )
      else if (step.step !== 'wait') end(attempt, step.step)
    } catch (error) {
      console.warn('[e2ee-handoff] handling approval failed:', (error as Error).message)
      end(attempt, 'restart')
    }
  }

  async function reveal(attempt: Attempt, offer: RevealedOffer, code: string): Promise<void> {
    const { account, requestId, nonce } = attempt
    const { documents, userId } = account
    Object.assign(attempt, { bound: offer, code })
    await documents.merge(requestPath(userId, requestId), { sasNonce: nonce.toString('base64') })
    // The late write has brought the request back.
    if (attempt.hasEnded) return documents.writeAll(takeBack(userId, requestId))
    const error = `On your other computer, check that Vellumate shows ${formatSasCode(code)}, then tap Allow there.`
    emit({ handoffCode: code, error })
    endAfter(attempt, AFTER_REVEAL_MS)
  }

  async function receive(attempt: Attempt, offer: RevealedOffer, wrapped: string): Promise<void> {
    const { account, requestId, privateKey, code } = attempt
    const { documents, userId } = account
    const key = unwrapHandoffSyncKey(privateKey, offer.grantorPub, wrapped)
    documents.writeAll(takeBack(userId, requestId)).catch(() => {})
    if (!key || !keyCheckEquals(computeKeyCheck(key, userId, offer.keyId), offer.keyCheck))
      return refuseKey(attempt, 'Refused a key that does not match the code you compared.')
    const keywrap = await readKeywrap(account)
    if (attempt.hasEnded || !code) return
    if (!isAcceptable(userId, key, offer.keyId, keywrap))
      return refuseKey(attempt, 'Refused a key that does not match this account’s encryption key.')
    attempt.delivered = key
    emit({ handoffConfirm: { code } })
  }

  function startLockedHandoffWatch(): void {
    if (!signedIn(context) || hasKey() || active || pause) return
    // Each start of sync says again why it is locked; the way to ask again is only offered where this is read.
    if (isDeclined) emit({ error: DECLINED })
    else askInTime()
  }

  function stopLockedHandoffWatch(): void {
    clearTimeout(pause)
    pause = undefined
    if (active) end(active, 'stopped')
    hideCode()
  }

  /** Installs a key that another device sent, after a fresh look at the account; the text says why not. */
  async function install(userId: string, key: SyncKey, keyId: string, isLive: () => boolean): Promise<string | null> {
    const account = signedIn(context)
    if (account?.userId !== userId) return SIGNED_OUT
    const keywrap = await readKeywrap(account)
    if (!isSignedIn(context, userId) || !isLive()) return SIGNED_OUT
    if (!keywrap || normalizeE2eeKeyId(keywrap.keyId) !== normalizeE2eeKeyId(keyId)) return KEY_CHANGED
    const gate = acceptKeyCandidate(context, userId, key, keywrap, 'handoff')
    if (!gate.ok) return e2eeBlockWarning(gate.reason)
    await gate.committed
    return null
  }

  return {
    startLockedHandoffWatch,
    stopLockedHandoffWatch,

    retryDeviceHandoff(): void {
      isDeclined = false
      nextRequestAt = 0
      const { e2ee, e2eeBlocked } = sync.published.get()
      if (hasKey() || e2ee !== 'locked' || e2eeBlocked) return
      emit({ error: LOCKED })
      stopLockedHandoffWatch()
      startLockedHandoffWatch()
    },

    async confirmDeviceHandoff(accept: boolean): Promise<IpcResult> {
      const attempt = active
      emit({ handoffConfirm: null })
      if (!attempt?.bound || !attempt.delivered || attempt.isAnswered)
        return refuse('Nothing is waiting for confirmation')
      attempt.isAnswered = true
      const { account, bound, delivered } = attempt
      if (!accept || !isSignedIn(context, account.userId)) {
        end(attempt, 'denied')
        return { ok: true }
      }
      try {
        const error = await install(account.userId, delivered, bound.keyId, () => !attempt.hasEnded)
        end(attempt, error === SIGNED_OUT ? 'denied' : error ? 'restart' : 'done')
        if (error) return refuse(error === SIGNED_OUT ? 'This approval is no longer valid — try again.' : error)
        startSync(context)
        return { ok: true }
      } catch (error) {
        end(attempt, 'restart')
        return refuse(shownText(error, 'Could not finish approval'))
      }
    },

    /** Installs a key that came by QR code. */
    async installLinkedDeviceKey(userId: string, key: SyncKey, keyId: string): Promise<IpcResult> {
      if (!isSignedIn(context, userId)) return refuse(SIGNED_OUT)
      const { held } = sync
      if (held.key) return held.key.equals(key) ? { ok: true } : refuse('This computer is already unlocked.')
      try {
        const error = await install(userId, key, keyId, () => true)
        if (error) return refuse(error)
        stopLockedHandoffWatch()
        startSync(context)
        return { ok: true }
      } catch (error) {
        return refuse(shownText(error, 'Could not unlock this computer'))
      }
    },
  }
}
