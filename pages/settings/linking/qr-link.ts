import { useCallback, useEffect, useState } from 'react'
import { QR_LINK_IDLE, type QrLinkState } from '../../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../../bridge/vellumate.ts'

/** "grant" gives this device's key to the one that scans; "request" gets the key from it. */
type QrLinkRole = 'grant' | 'request'

interface QrLinkStatus {
  tone: 'waiting' | 'busy' | 'success' | 'warning' | 'error'
  text: string
}

/** Where an attempt stands, in one line. */
export function qrLinkStatus({ phase, deviceName, expiresAt, error }: QrLinkState, role: QrLinkRole): QrLinkStatus {
  const device = deviceName || 'Your device'
  const isGrant = role === 'grant'
  switch (phase) {
    case 'showing':
      return { tone: 'waiting', text: 'Waiting for your phone to scan this code…' }
    case 'confirm':
      return { tone: 'waiting', text: `${device} scanned the code.` }
    case 'working':
      if (isGrant) return { tone: 'busy', text: `Sending the key to ${device}…` }
      return { tone: 'busy', text: expiresAt ? 'Unlocking this computer…' : 'Preparing a code…' }
    case 'done':
      return { tone: 'success', text: isGrant ? `${device} is connected.` : 'This computer is unlocked.' }
    case 'declined':
      return { tone: 'warning', text: `${isGrant ? 'Declined' : 'Your phone declined'}. Nothing was shared.` }
    case 'expired':
      return { tone: 'warning', text: 'This code expired. Show a new one to try again.' }
    case 'error':
      return { tone: 'error', text: error || 'Something went wrong. Show a new code to try again.' }
    default:
      return { tone: 'busy', text: 'Preparing a code…' }
  }
}

export const secondsLeft = (expiresAt: number | null, now: number) =>
  expiresAt ? Math.max(0, Math.ceil((expiresAt - now) / 1000)) : 0

/** The time while a code shows; each attempt starts at zero. */
function useClock({ phase, seq }: QrLinkState): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (phase !== 'showing') return
    const tick = () => setNow(Date.now())
    tick()
    const timer = setInterval(tick, 1000)
    return () => clearInterval(timer)
  }, [phase, seq])
  return now
}

/** Links a device for as long as the screen is active: begins with it, follows the core, and ends with it. */
export function useQrLink(role: QrLinkRole, isActive: boolean) {
  const [state, setState] = useState<QrLinkState>(QR_LINK_IDLE)
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<{ attempt: string; text: string } | null>(null)
  const attempt = `${state.seq} ${state.phase}`

  useEffect(() => {
    if (!isActive) return
    const { e2ee } = core()
    const unsubscribe = e2ee.onQrLinkState((next) => {
      // Another screen may link in the other direction.
      if (next.role === role || next.phase === 'idle') setState(next)
    })
    e2ee.startQrLink(role).catch(() => {}) // A refusal arrives as a state.
    return () => {
      unsubscribe()
      e2ee.cancelQrLink().catch(() => {})
      setState(QR_LINK_IDLE)
    }
  }, [role, isActive])

  const run = useCallback(
    async (action: () => Promise<IpcResult>) => {
      setBusy(true)
      setProblem(null)
      const answer = await action().catch((reason: unknown) => ({
        ok: false as const,
        error: errorText(reason, 'Something went wrong. Try again.'),
      }))
      if (!answer.ok && answer.error) setProblem({ attempt, text: answer.error })
      setBusy(false)
    },
    [attempt],
  )

  const { approveQrLink, declineQrLink, startQrLink } = core().e2ee
  return {
    role,
    state,
    secondsLeft: secondsLeft(state.expiresAt, useClock(state)),
    isBusy,
    problem: problem?.attempt === attempt ? problem.text : null,
    approve: () => void run(approveQrLink),
    decline: () => void run(declineQrLink),
    newCode: () => void run(() => startQrLink(role)),
  }
}

export type QrLink = ReturnType<typeof useQrLink>
