import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import type { DeviceApproval, SyncState } from '../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../bridge/vellumate.ts'
import { Button } from './button.tsx'
import { ComparisonCode } from './comparison-code.tsx'
import { Dialog } from './dialog.tsx'
import { useSyncState } from './sync-state.ts'
import './device-approval-dialog.css'

/** A question that appears under a moving pointer must not be answered by a click that was meant for something else. */
const ARM_DELAY_MS = 1500

const FAILED = 'Something went wrong'

/** Those that the user can do something about here; the others show in the settings only. */
const isShown = ({ approval }: DeviceApproval) =>
  approval === 'review' || approval === 'waiting' || approval === 'ready'

type Act = (action: () => Promise<IpcResult>) => void

/** Desktop devices have their system in their names already. */
const withPlatform = ({ deviceName, platform }: DeviceApproval) =>
  deviceName.endsWith(`(${platform})`) ? deviceName : `${deviceName} (${platform})`

interface Screen {
  title: string
  text: string
  children?: ReactNode
  actions: ReactNode
  onClose?: () => void
}

interface ScreenProps {
  act: Act
  isBusy: boolean
}

function confirmScreen(code: string, { act, isBusy }: ScreenProps): Screen {
  const { confirmHandoff } = core().e2ee
  return {
    title: 'Finish connecting this computer?',
    text: 'Only continue if you just tapped Allow on your other device while it showed exactly this code:',
    children: <ComparisonCode code={code} />,
    actions: (
      <>
        <Button variant="destructive" disabled={isBusy} onClick={() => act(() => confirmHandoff(false))}>
          No — discard
        </Button>
        <Button disabled={isBusy} onClick={() => act(() => confirmHandoff(true))}>
          Yes, I tapped Allow
        </Button>
      </>
    ),
  }
}

const ownCodeScreen = (code: string, hide: () => void): Screen => ({
  title: 'Approve this computer on your other device',
  text: 'Check that your other device shows exactly this code, then tap Allow there:',
  children: <ComparisonCode code={code} />,
  actions: (
    <Button variant="secondary" onClick={hide}>
      Hide
    </Button>
  ),
  onClose: hide,
})

const floodScreen = (requests: readonly DeviceApproval[], { act, isBusy }: ScreenProps): Screen => ({
  title: 'Several devices are asking at once',
  text: `${requests.length} requests want the key that decrypts your synced clipboard. One may be somebody else's, so none can be approved. Decline them all, then ask again from one device at a time.`,
  children: (
    <ul className="approval-devices">
      {requests.map((request) => (
        <li key={request.id}>{withPlatform(request)}</li>
      ))}
    </ul>
  ),
  actions: (
    <Button disabled={isBusy} onClick={() => act(() => core().e2ee.denyAllDevices())}>
      Decline all
    </Button>
  ),
})

function requestScreen(request: DeviceApproval, pin: () => void, { act, isBusy }: ScreenProps): Screen {
  const { id, deviceName: name, approval, code } = request
  const { reviewDevice, approveDevice, denyDevice } = core().e2ee
  const texts: Partial<Record<DeviceApproval['approval'], string>> = {
    review: `${withPlatform(request)} is asking for the key that decrypts your synced clipboard. If you are signing in on that device right now, tap Review to see a code to compare. Otherwise decline.`,
    waiting: `Waiting for ${name} to show its code…`,
    ready: `Only allow it if ${withPlatform(request)} shows exactly this code:`,
  }
  return {
    title: approval === 'ready' ? `Allow “${name}”?` : `“${name}” wants access`,
    text: texts[approval] ?? '',
    children: approval === 'ready' && (
      <>
        <ComparisonCode code={code} />
        <p>If the codes differ, or you didn&apos;t just sign in on another device, decline.</p>
      </>
    ),
    actions: (
      <>
        <Button variant="destructive" disabled={isBusy} onClick={() => act(() => denyDevice(id))}>
          Decline
        </Button>
        {approval === 'review' && (
          <Button
            disabled={isBusy}
            onClick={() => {
              pin()
              act(() => reviewDevice(id))
            }}
          >
            Review
          </Button>
        )}
        {approval === 'ready' && (
          <Button
            disabled={isBusy}
            onClick={() => {
              pin()
              act(() => approveDevice(id, code ?? ''))
            }}
          >
            {isBusy ? 'Allowing…' : 'Codes match — Allow'}
          </Button>
        )}
      </>
    ),
  }
}

/** Runs the answers to a question, none of them before the user can have read it. */
function useActions(question: string) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<{ question: string; text: string } | null>(null)
  const armedFrom = useRef(Infinity)
  useLayoutEffect(() => {
    armedFrom.current = performance.now() + ARM_DELAY_MS
  }, [question])

  const act: Act = (action) => {
    if (isBusy || performance.now() < armedFrom.current) return
    setBusy(true)
    setError(null)
    void action()
      .catch((reason: unknown) => ({ ok: false as const, error: errorText(reason, FAILED) }))
      .then((answer) => {
        if (!answer.ok) setError({ question, text: answer.error || FAILED })
        setBusy(false)
      })
  }
  return { act, isBusy, error: error?.question === question ? error.text : null }
}

const NOBODY: Pick<SyncState, 'pendingDeviceApprovals' | 'deviceRequestFlood' | 'handoffConfirm' | 'handoffCode'> = {
  pendingDeviceApprovals: [],
  deviceRequestFlood: false,
  handoffConfirm: null,
  handoffCode: null,
}

/**
 * Lets the user answer a device that wants the account's encryption key, and compare the codes when this device is the
 * one that asks. What is shown follows the core alone, so that an answer in one window closes it in the other too.
 */
export function DeviceApprovalDialog() {
  const told = useSyncState()
  // A new recovery code is on the screen only once: it is to be kept before anything else is asked.
  const state = !told || told.e2eeRecoveryCode ? NOBODY : told
  const [pinned, setPinned] = useState<string | null>(null)
  const [hiddenCode, setHiddenCode] = useState<string | null>(null)

  const requests = state.pendingDeviceApprovals.filter(isShown)
  // The one that the user is at stays, whatever comes in before it.
  const pinnedRequest = requests.find(({ id }) => id === pinned)
  if (pinned && !pinnedRequest) setPinned(null)
  const request = pinnedRequest ?? requests[0]
  const { handoffConfirm, handoffCode, deviceRequestFlood } = state

  /** Names what is asked: with each new question the buttons wait again. */
  const question = handoffConfirm
    ? `confirm:${handoffConfirm.code}`
    : deviceRequestFlood
      ? `flood:${requests.length}`
      : request
        ? `${request.id}:${request.approval}:${request.code ?? ''}`
        : ''
  const { act, isBusy, error } = useActions(question)

  let screen: Screen | null = null
  if (handoffConfirm) screen = confirmScreen(handoffConfirm.code, { act, isBusy })
  else if (deviceRequestFlood) screen = floodScreen(requests, { act, isBusy })
  else if (request) screen = requestScreen(request, () => setPinned(request.id), { act, isBusy })
  else if (handoffCode && handoffCode !== hiddenCode && core().app.windowKind === 'overlay')
    screen = ownCodeScreen(handoffCode, () => setHiddenCode(handoffCode))
  if (!screen) return null

  const { title, text, children, actions, onClose } = screen
  return (
    <Dialog
      open
      onClose={onClose}
      title={title}
      description={text}
      className="device-approval"
      actions={
        <div key={question} className="approval-actions" data-armed={onClose ? '' : undefined}>
          {actions}
        </div>
      }
    >
      {(children || error) && (
        <>
          {children}
          {error && (
            <p className="field-error" role="alert">
              {error}
            </p>
          )}
        </>
      )}
    </Dialog>
  )
}
