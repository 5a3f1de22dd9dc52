import {
  DEVICE_REQUEST_TTL_MS,
  E2EE_PASSWORD_ONLY_ERROR,
  QR_LINK_PROTOCOL,
} from '../../../packages/shared/device-linking.ts'
import { QR_LINK_IDLE, type QrLinkState, type SyncState } from '../../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { shownText } from '../../core/shown-text.ts'
import type { CloudDocument, CloudDocuments, CloudFields, Unsubscribe } from '../../cloud/cloud.ts'
import { clockBehind } from '../../cloud/server-clock.ts'
import { isSyncTimeoutError, withSyncTimeout } from '../../cloud/sync-errors.ts'
import type { QrLinkController, QrLinkStart, SyncKey } from '../encryption.ts'
import { keyPath, requestPath, requestsOf } from './device-approval.ts'
import {
  buildQrGrantDoc,
  buildQrRequestDoc,
  checkQrRequest,
  createQrSession,
  openQrGrantDoc,
  qrMatchCode,
  type QrSession,
} from './qr-link.ts'

/** The user needs some time to check the other device's name, also when the code was about to expire. */
const CONFIRM_GRACE_MS = 60_000
const NETWORK_TIMEOUT_MS = 20_000
const MAX_NAME = 120
const MAX_PLATFORM = 32

const COPY = {
  signIn: 'Sign in to Vellumate first.',
  unlockFirst: 'Unlock encryption on this computer first, then add your other device.',
  alreadyUnlocked: 'This computer is already unlocked.',
  encryptionOff: 'Encryption is off for this account, so there is nothing to unlock.',
  blocked: 'Encryption needs your review in Settings before this computer can be linked.',
  network: 'Couldn’t reach Vellumate. Check your connection and try again.',
  unverifiedRequest:
    'Couldn’t verify the device that scanned this code, so nothing was shared. Show a new code and scan again.',
  requestExpired: 'That request expired. Show a new code and scan again.',
  withdrew: 'The other device stopped waiting. Show a new code to try again.',
  accountChanged: 'You signed out or switched accounts. Show a new code to try again.',
  unverifiedGrant: 'The key from your phone didn’t check out, so it wasn’t used. Show a new code and try again.',
  installFailed: 'Couldn’t unlock this computer with that key.',
  nothingWaiting: 'Nothing is waiting for approval.',
  connectionLost: 'Lost the connection to Vellumate. Show a new code to try again.',
  sendTimeout: 'Couldn’t reach Vellumate to send the key. Check your connection, then show a new code.',
}

export interface QrLinkServices {
  /** The signed-in account, or null. */
  account(): { userId: string; documents: CloudDocuments } | null
  encryption(): Pick<SyncState, 'e2ee' | 'e2eeBlocked'>
  /** A copy of the account's key that may be handed on, or null. */
  grantableKey(): { key: SyncKey; keyId: string } | null
  installKey(userId: string, key: SyncKey, keyId: string): Promise<IpcResult>
  deviceName(): string
  onState(state: QrLinkState): void
}

/** One code on the screen, until its end. */
interface Attempt {
  /** Tells the pages the states of one attempt from those of the next. */
  seq: number
  role: 'grant' | 'request'
  userId: string
  documents: CloudDocuments
  session: QrSession
  deadline: number
  /** This computer's clock against the server's, which dates the requests. */
  clockBehind: number
  stopWatching?: Unsubscribe
  timer?: NodeJS.Timeout
  /** Of the device that scanned the code, once its request has proved it. */
  requesterPub?: Buffer
  /** The key is being sent or installed: nothing but a change of the account interferes. */
  isHandling: boolean
  hasEnded: boolean
}

const refuse = (error: string) => ({ ok: false, error }) as const

export function createQrLinkController(services: QrLinkServices): QrLinkController {
  let state: QrLinkState = QR_LINK_IDLE
  let active: Attempt | null = null
  let generation = 0

  function set(changes: Partial<QrLinkState>): void {
    state = { ...state, ...changes }
    services.onState(state)
  }
  function emit(attempt: Attempt, changes: Partial<QrLinkState>): void {
    if (!attempt.hasEnded && active === attempt) set({ ...changes, role: attempt.role, seq: attempt.seq })
  }

  function stopWatching(attempt: Attempt): void {
    attempt.stopWatching?.()
    attempt.stopWatching = undefined
    clearTimeout(attempt.timer)
  }

  function retire(attempt: Attempt): boolean {
    if (attempt.hasEnded) return false
    attempt.hasEnded = true
    stopWatching(attempt)
    attempt.session.privateKey.fill(0)
    attempt.session.secret.fill(0)
    if (active === attempt) active = null
    return true
  }

  function end(attempt: Attempt, phase: QrLinkState['phase'], changes: Partial<QrLinkState> = {}): void {
    const wasActive = active === attempt
    if (retire(attempt) && wasActive) set({ phase, url: null, role: attempt.role, seq: attempt.seq, ...changes })
  }

  /** Takes back what the attempt left in the cloud, as far as that can be done. */
  function release({ role, isHandling, requesterPub, userId, documents, session }: Attempt): void {
    const request = requestPath(userId, session.sessionId)
    const answer = keyPath(userId, session.sessionId)
    const tidy: Promise<void>[] = []
    if (role === 'request') tidy.push(documents.delete(request), documents.delete(answer))
    else if (!isHandling) {
      if (requesterPub) tidy.push(documents.set(answer, { denied: true, createdAt: Date.now() }))
      tidy.push(documents.delete(request))
    }
    for (const step of tidy) step.catch(() => {})
  }

  function close(attempt: Attempt, phase: QrLinkState['phase'], changes?: Partial<QrLinkState>): void {
    end(attempt, phase, changes)
    release(attempt)
  }
  function closeWithError(attempt: Attempt, error: string) {
    close(attempt, 'error', { error })
    return refuse(error)
  }

  function abandon(): void {
    const attempt = active
    if (attempt && retire(attempt)) release(attempt)
  }

  /** Before there is an attempt. */
  function fail(role: Attempt['role'], error: string) {
    set({ ...QR_LINK_IDLE, phase: 'error', role, error, seq: generation })
    return refuse(error)
  }

  function begin(role: Attempt['role'], { userId, documents }: { userId: string; documents: CloudDocuments }): Attempt {
    abandon()
    const session = createQrSession(role === 'grant' ? 'g' : 'r', userId)
    active = {
      seq: ++generation,
      role,
      userId,
      documents,
      session,
      deadline: session.expiresAt,
      clockBehind: 0,
      isHandling: false,
      hasEnded: false,
    }
    return active
  }

  function armExpiry(attempt: Attempt, deadline: number): void {
    clearTimeout(attempt.timer)
    attempt.deadline = deadline
    const expire = () => {
      if (!attempt.hasEnded && !attempt.isHandling) close(attempt, 'expired')
    }
    attempt.timer = setTimeout(expire, Math.max(0, deadline - Date.now())).unref()
  }

  const isOtherAccount = ({ userId }: Attempt) => services.account()?.userId !== userId

  const onListenError = (attempt: Attempt) => (): void => {
    if (attempt.hasEnded || attempt.isHandling) return
    closeWithError(attempt, isOtherAccount(attempt) ? COPY.accountChanged : COPY.connectionLost)
  }

  const inTime = (write: Promise<void>) => withSyncTimeout(write, NETWORK_TIMEOUT_MS, 'qr link')

  function onGrantRequests(attempt: Attempt, requests: readonly CloudDocument[]): void {
    if (attempt.hasEnded || attempt.isHandling) return
    const { session, requesterPub } = attempt
    const request = requests.find(({ id }) => id === session.sessionId)?.fields
    if (!request) {
      if (requesterPub) end(attempt, 'error', { error: COPY.withdrew })
      return
    }
    if (requesterPub) {
      if (request.pubKey !== requesterPub.toString('base64')) closeWithError(attempt, COPY.unverifiedRequest)
      return
    }
    const now = Date.now()
    const check = checkQrRequest(session, request, now + attempt.clockBehind)
    if (!check.ok) {
      closeWithError(attempt, check.reason === 'expired' ? COPY.requestExpired : COPY.unverifiedRequest)
      return
    }
    attempt.requesterPub = check.requesterPub
    armExpiry(attempt, Math.max(attempt.deadline, now + CONFIRM_GRACE_MS))
    emit(attempt, {
      phase: 'confirm',
      url: null,
      deviceName: check.deviceName.slice(0, MAX_NAME),
      platform: check.platform.slice(0, MAX_PLATFORM),
    })
  }

  async function onGrantDoc(attempt: Attempt, answer: CloudFields | null): Promise<void> {
    if (attempt.hasEnded || attempt.isHandling) return
    const { session, userId } = attempt
    const grant = openQrGrantDoc(session, session.privateKey, answer, userId)
    if (grant.status === 'wait') return
    attempt.isHandling = true
    stopWatching(attempt)
    if (grant.status === 'denied') return close(attempt, 'declined')
    if (grant.status !== 'granted') return void closeWithError(attempt, COPY.unverifiedGrant)
    emit(attempt, { phase: 'working', url: null })
    let installed: IpcResult
    try {
      installed = await services.installKey(userId, Buffer.from(grant.key), grant.keyId)
    } catch (error) {
      installed = refuse(shownText(error, COPY.installFailed))
    }
    grant.key.fill(0)
    if (installed.ok) close(attempt, 'done')
    else closeWithError(attempt, installed.error || COPY.installFailed)
  }

  const started = ({ session: { url, expiresAt } }: Attempt): QrLinkStart => ({ ok: true, url, expiresAt })

  return {
    getState: () => state,

    async startGrant() {
      abandon()
      const account = services.account()
      if (!account) return fail('grant', COPY.signIn)
      const { e2ee, e2eeBlocked } = services.encryption()
      if (e2ee !== 'unlocked' || e2eeBlocked) return fail('grant', COPY.unlockFirst)
      const granted = services.grantableKey()
      if (!granted) return fail('grant', E2EE_PASSWORD_ONLY_ERROR)
      granted.key.fill(0)

      const attempt = begin('grant', account)
      const { url, expiresAt } = attempt.session
      set({ ...QR_LINK_IDLE, phase: 'showing', role: 'grant', url, expiresAt, seq: attempt.seq })
      attempt.stopWatching = account.documents.watchQuery(
        { collection: requestsOf(account.userId), where: [['protocol', '==', QR_LINK_PROTOCOL]] },
        ({ documents }) => onGrantRequests(attempt, documents),
        onListenError(attempt),
      )
      armExpiry(attempt, expiresAt)
      void clockBehind(account).then((ms) => (attempt.clockBehind = ms))
      return started(attempt)
    },

    async startRequest() {
      abandon()
      const account = services.account()
      if (!account) return fail('request', COPY.signIn)
      const { e2ee, e2eeBlocked } = services.encryption()
      if (e2ee === 'unlocked') return fail('request', COPY.alreadyUnlocked)
      if (e2ee === 'off') return fail('request', COPY.encryptionOff)
      if (e2eeBlocked) return fail('request', COPY.blocked)

      const attempt = begin('request', account)
      const { session, userId, documents, seq } = attempt
      const { url, expiresAt, sessionId, secret, publicKey } = session
      const matchCode = qrMatchCode(secret, sessionId, publicKey)
      const answer = started(attempt)
      // Without a time yet: the pages read that as "preparing a code".
      set({ ...QR_LINK_IDLE, phase: 'working', role: 'request', seq })
      try {
        const send = async () => {
          const now = Date.now() + (await clockBehind(account))
          const request = buildQrRequestDoc(session, publicKey, services.deviceName(), process.platform, now)
          if (!attempt.hasEnded) await documents.set(requestPath(userId, sessionId), request)
        }
        await inTime(send())
      } catch (error) {
        return closeWithError(attempt, isSyncTimeoutError(error) ? COPY.network : shownText(error, COPY.network))
      }
      if (attempt.hasEnded) {
        release(attempt)
        return refuse('Cancelled')
      }
      attempt.stopWatching = documents.watchDocument(
        keyPath(userId, sessionId),
        ({ document }) => void onGrantDoc(attempt, document?.fields ?? null),
        onListenError(attempt),
      )
      armExpiry(attempt, expiresAt)
      emit(attempt, { phase: 'showing', url, expiresAt, matchCode })
      return answer
    },

    async approve() {
      const attempt = active
      const requesterPub = attempt?.requesterPub
      if (!attempt || !requesterPub || attempt.isHandling || state.phase !== 'confirm')
        return refuse(COPY.nothingWaiting)
      if (isOtherAccount(attempt)) return closeWithError(attempt, COPY.accountChanged)
      const granted = services.grantableKey()
      if (!granted) {
        const isUnlocked = services.encryption().e2ee === 'unlocked'
        return closeWithError(attempt, isUnlocked ? E2EE_PASSWORD_ONLY_ERROR : COPY.unlockFirst)
      }
      if (Date.now() > attempt.deadline) {
        granted.key.fill(0)
        close(attempt, 'expired')
        return refuse(COPY.requestExpired)
      }
      const { session, userId, documents } = attempt
      attempt.isHandling = true
      emit(attempt, { phase: 'working' })
      stopWatching(attempt)
      const answer = keyPath(userId, session.sessionId)
      try {
        const grant = buildQrGrantDoc(session, requesterPub, { ...granted, userId }, session.privateKey)
        await inTime(documents.set(answer, grant))
      } catch (error) {
        attempt.isHandling = false
        return closeWithError(attempt, isSyncTimeoutError(error) ? COPY.sendTimeout : shownText(error, COPY.network))
      } finally {
        granted.key.fill(0)
      }
      documents.delete(requestPath(userId, session.sessionId)).catch(() => {})
      // The other device reads it within moments; afterwards nobody needs it.
      setTimeout(() => void documents.delete(answer).catch(() => {}), DEVICE_REQUEST_TTL_MS).unref()
      end(attempt, 'done')
      return { ok: true }
    },

    decline() {
      const attempt = active
      if (!attempt || attempt.role !== 'grant' || attempt.isHandling) return refuse(COPY.nothingWaiting)
      if (attempt.requesterPub) close(attempt, 'declined')
      else close(attempt, 'idle', { ...QR_LINK_IDLE, seq: attempt.seq })
      return { ok: true }
    },

    cancel() {
      if (!active) set({ ...QR_LINK_IDLE, seq: generation })
      else if (!active.isHandling) close(active, 'idle', { ...QR_LINK_IDLE, seq: active.seq })
      return { ok: true }
    },

    authChanged(userId) {
      if (active && active.userId !== userId) closeWithError(active, COPY.accountChanged)
    },
  }
}
