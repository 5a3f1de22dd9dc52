import { randomBytes } from 'node:crypto'
import {
  DEVICE_REQUEST_PROTOCOL,
  DEVICE_REQUEST_TTL_MS,
  formatSasCode,
} from '../../../packages/shared/device-linking.ts'
import type { SyncState } from '../../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { getDeviceName } from '../../core/device-identity.ts'
import { shownText } from '../../core/shown-text.ts'
import type { CloudFields } from '../../cloud/cloud.ts'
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

type Outcome = 'done' | 'denied' | 'restart' | 'nothing-to-ask-for'
const refuse = (error: string) => ({ ok: false, error }) as const

const newRequestId = () =>
  randomBytes(12)
    .toString('base64url')
    .replace(/[^A-Za-z0-9]/g, '')

/** A key that another device delivered, until the user says that the codes were the same. */
interface PendingConfirm {
  userId: string
  key: SyncKey
  keyId: string
  isLive(): boolean
  end(outcome: Outcome): void
}

/** This device as one without the account's key, which asks the others for it for as long as it is locked. */
export function createRequester(context: CryptoContext) {
  const { sync } = context
  const emit = (changes: Partial<SyncState>) => sync.published.emitState(changes)
  const hasKey = () => sync.held.key !== null
  let watch: { stop(): void } | null = null
  let pending: PendingConfirm | null = null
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

  /** Asks once. Resolves with how it ended; never rejects. */
  async function ask(
    account: SignedIn,
    isStopped: () => boolean,
    onRunning: (stop: () => void) => void,
  ): Promise<Outcome> {
    const { userId, documents } = account
    const { privateKey, publicKey } = generateHandoffKeypair()
    const nonce = randomBytes(SAS_NONCE_BYTES)
    const requestId = newRequestId()
    const removeDocuments = () => {
      for (const path of [requestPath(userId, requestId), keyPath(userId, requestId)])
        documents.delete(path).catch(() => {})
    }

    const keywrap = await readKeywrap(account)
    if (isStopped()) return 'restart'
    if (!keywrap) return 'nothing-to-ask-for'
    const verdict = evaluateE2eeTrust(observeKeywrap(trustFor(context, userId), keywrap), keywrap)
    if (verdict.state !== 'encrypted') return 'restart'
    const createdAt = Date.now() + (await clockBehind(account))
    if (isStopped()) return 'restart'
    await documents.set(requestPath(userId, requestId), {
      deviceName: getDeviceName().slice(0, MAX_NAME),
      platform: process.platform,
      pubKey: publicKey.toString('base64'),
      createdAt,
      sasCommit: sasNonceCommitment(nonce),
      protocol: DEVICE_REQUEST_PROTOCOL,
    })
    if (isStopped()) {
      removeDocuments()
      return 'restart'
    }

    return new Promise<Outcome>((resolve) => {
      let isEnded = false
      let bound: RevealedOffer | null = null
      let code: string | null = null
      let own: PendingConfirm | null = null
      let isHandling = false
      let next: { fields: CloudFields | null } | null = null
      let revealTimer: NodeJS.Timeout | undefined
      const giveUp = () => finish('restart')
      const requestTimer = setTimeout(giveUp, DEVICE_REQUEST_TTL_MS).unref()

      function finish(outcome: Outcome): void {
        if (isEnded) return
        isEnded = true
        stopWatching()
        clearTimeout(requestTimer)
        clearTimeout(revealTimer)
        removeDocuments()
        if (own && pending === own) {
          pending = null
          emit({ handoffConfirm: null })
        }
        if (outcome !== 'done' && code && sync.published.get().handoffCode === code) emit({ handoffCode: null })
        resolve(outcome)
      }

      function refuseKey(error: string): void {
        emit({ error })
        finish('restart')
      }

      async function reveal(offer: RevealedOffer, shown: string): Promise<void> {
        bound = offer
        code = shown
        await documents.merge(requestPath(userId, requestId), { sasNonce: nonce.toString('base64') })
        if (isEnded) return removeDocuments() // Or the late write would bring the request back.
        const error = `On your other computer, check that Vellumate shows ${formatSasCode(shown)}, then tap Allow there.`
        emit({ handoffCode: shown, error })
        revealTimer = setTimeout(giveUp, AFTER_REVEAL_MS).unref()
      }

      async function receive(offer: RevealedOffer, wrapped: string): Promise<void> {
        const key = unwrapHandoffSyncKey(privateKey, offer.grantorPub, wrapped)
        removeDocuments()
        if (!key || !keyCheckEquals(computeKeyCheck(key, userId, offer.keyId), offer.keyCheck))
          return refuseKey('Refused a key that does not match the code you compared.')
        const present = await readKeywrap(account)
        if (isEnded || !code) return
        if (!isAcceptable(userId, key, offer.keyId, present))
          return refuseKey('Refused a key that does not match this account’s encryption key.')
        own = { userId, key, keyId: offer.keyId, isLive: () => !isEnded, end: finish }
        pending = own
        emit({ handoffConfirm: { code } })
      }

      async function handle(keyDocument: CloudFields | null): Promise<void> {
        if (hasKey()) return finish('done')
        // The key has been delivered: its document is gone because this device removed it.
        if (own) return
        const step = nextRequesterStep({
          requestId,
          requesterPub: publicKey,
          nonce,
          bound,
          keyDocument,
          expectedKeyCheck: verdict.state === 'encrypted' ? verdict.expectedKeyCheck : null,
        })
        if (step.step === 'reveal') await reveal(step.offer, step.code)
        else if (step.step === 'grant') await receive(step.offer, step.wrapped)
        else if (step.step === 'mismatch')
          refuseKey('The approving device offered a different encryption key than this computer trusts — refused.')
        else if (step.step !== 'wait') finish(step.step)
      }

      /** One change at a time; of those that arrive meanwhile the last is looked at afterwards. */
      async function follow(keyDocument: CloudFields | null): Promise<void> {
        next = { fields: keyDocument }
        if (isHandling) return
        isHandling = true
        try {
          while (next && !isEnded) {
            const { fields } = next
            next = null
            await handle(fields)
          }
        } catch (error) {
          console.warn('[e2ee-handoff] handling approval failed:', (error as Error).message)
          finish('restart')
        } finally {
          isHandling = false
        }
      }

      const stopWatching = documents.watchDocument(
        keyPath(userId, requestId),
        ({ document }) => void follow(document?.fields ?? null),
        (error) => console.warn('[e2ee-handoff] the answer cannot be watched:', error.message),
      )
      onRunning(giveUp)
    })
  }

  function createWatch() {
    let isStopped = false
    let retry: NodeJS.Timeout | undefined
    let stopAsking: (() => void) | undefined
    const askInTime = () => {
      const wait = nextRequestAt - Date.now()
      if (wait > 0) retry = setTimeout(() => void attempt(), wait).unref()
      else void attempt()
    }

    async function attempt(): Promise<void> {
      const account = signedIn(context)
      if (isStopped || hasKey()) return
      let outcome: Outcome = 'restart'
      try {
        if (account)
          outcome = await ask(
            account,
            () => isStopped,
            (stop) => void (stopAsking = stop),
          )
      } catch (error) {
        console.warn('[e2ee-handoff] locked device request failed:', (error as Error).message)
      }
      stopAsking = undefined
      if (isStopped) return
      if (outcome === 'denied') {
        isDeclined = true
        emit({ handoffCode: null, error: DECLINED })
      }
      if (outcome === 'restart' || outcome === 'nothing-to-ask-for') {
        backOff = Math.min(MAX_BACK_OFF_MS, backOff * 3)
        nextRequestAt = Date.now() + backOff
      }
      if (outcome === 'restart' && !hasKey()) return askInTime()
      watch = null
      // The server itself says that the account has no key document: a start of sync decides what that means.
      if (outcome === 'nothing-to-ask-for') startSync(context)
    }
    askInTime()
    return {
      stop() {
        isStopped = true
        clearTimeout(retry)
        stopAsking?.()
      },
    }
  }

  function startLockedHandoffWatch(): void {
    if (!signedIn(context) || hasKey() || watch) return
    // Each start of sync says again why it is locked; the way to ask again is only offered where this is read.
    if (isDeclined) emit({ error: DECLINED })
    else watch = createWatch()
  }

  function stopLockedHandoffWatch(): void {
    watch?.stop()
    watch = null
    pending = null
    const { handoffCode, handoffConfirm } = sync.published.get()
    if (handoffCode || handoffConfirm) emit({ handoffCode: null, handoffConfirm: null })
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
      const confirming = pending
      pending = null
      emit({ handoffConfirm: null })
      if (!confirming) return refuse('Nothing is waiting for confirmation')
      const { userId, key, keyId, isLive, end } = confirming
      if (!accept || !isSignedIn(context, userId)) {
        end('denied')
        return { ok: true }
      }
      try {
        const error = await install(userId, key, keyId, isLive)
        if (error === SIGNED_OUT) {
          end('denied')
          return refuse('This approval is no longer valid — try again.')
        }
        if (error) {
          end('restart')
          return refuse(error)
        }
        end('done')
        stopLockedHandoffWatch()
        startSync(context)
        return { ok: true }
      } catch (error) {
        end('restart')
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
