import { useState } from 'react'
import { QR_LINK_TTL_MS } from '../../../packages/shared/device-linking.ts'
import { Button } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { formatDuration } from '../../ui/formats.ts'
import { CheckIcon, MobileIcon } from '../../ui/icons.tsx'
import { QrCode } from '../../ui/qr-code.tsx'
import { qrLinkStatus, type QrLink } from './qr-link.ts'
import './qr-link-panel.css'

const CODE_PX = 196

const PLATFORM_LABELS: Partial<Record<string, string>> = {
  ios: 'iOS',
  android: 'Android',
  web: 'web',
  darwin: 'macOS',
  win32: 'Windows',
  linux: 'Linux',
}

const HINTS = {
  grant: 'Open Vellumate on the phone you want to add and scan this code. You’ll be asked to allow it here.',
  request: 'Scan this code with a phone that’s already unlocked, then tap this number on the phone.',
}

const Problem = ({ text }: { text: string | null }) =>
  text && (
    <p className="field-error" role="alert">
      {text}
    </p>
  )

function ConfirmView({ link: { state, problem, isBusy, approve, decline } }: { link: QrLink }) {
  const device = state.deviceName || 'this device'
  const platform = PLATFORM_LABELS[state.platform?.toLowerCase() ?? '']
  return (
    <div className="qr-link-answer">
      <MobileIcon size={30} />
      <h3>{`Allow “${device}”?`}</h3>
      <p>
        {`${device}${platform ? ` (${platform})` : ''} scanned the code on this computer. Allowing shares your encryption key with it, so it can read your synced clips.`}
      </p>
      <Problem text={problem} />
      <div>
        <Button variant="secondary" disabled={isBusy} onClick={decline}>
          Decline
        </Button>
        <Button disabled={isBusy} onClick={approve}>
          {isBusy ? 'Allowing…' : 'Allow'}
        </Button>
      </div>
    </div>
  )
}

function DoneView({ link: { state, role }, onDone }: { link: QrLink; onDone?: () => void }) {
  return (
    <div className="qr-link-answer">
      <CheckIcon size={30} />
      <h3 role="status">{qrLinkStatus(state, role).text}</h3>
      <p>{role === 'grant' ? 'It can now read your synced clips.' : 'Your synced clips will appear in a moment.'}</p>
      {onDone && (
        <div>
          <Button onClick={onDone}>Done</Button>
        </div>
      )}
    </div>
  )
}

/** The code that is or was on show: an expired one stays, greyed out, so that it is seen to be the old one. */
function useShownCode({ phase, url }: QrLink['state']): string | null {
  const [last, setLast] = useState<string | null>(null)
  const now = phase === 'showing' && url ? url : phase === 'expired' ? last : null
  if (now !== last) setLast(now)
  return now
}

function CodeView({ link }: { link: QrLink }) {
  const { role, state, isBusy, problem, newCode } = link
  const { phase, matchCode } = state
  const code = useShownCode(state)
  const { tone, text } = qrLinkStatus(state, role)
  const isShowing = phase === 'showing'
  const share = isShowing ? Math.min(1, (link.secondsLeft * 1000) / QR_LINK_TTL_MS) : 0
  return (
    <div className="qr-link">
      <div className="qr-link-code">
        <div className={classNames('qr-link-tile', !isShowing && 'qr-link-tile-stale')}>
          {code ? (
            <QrCode
              text={code}
              size={CODE_PX}
              margin={4}
              label={role === 'grant' ? 'QR code to add a device' : 'QR code to unlock this computer'}
            />
          ) : (
            <i />
          )}
        </div>
        {role === 'request' && isShowing && matchCode !== null && (
          <p className="qr-link-match">
            Your phone will ask for this number
            <output>{matchCode}</output>
          </p>
        )}
      </div>
      <div className="qr-link-time">
        <i style={{ width: `${share * 100}%` }} />
      </div>
      <p className="qr-link-status" data-tone={tone} role="status">
        <i />
        {text}
        {isShowing && <time aria-hidden="true">{formatDuration(link.secondsLeft)}</time>}
      </p>
      {isShowing && <p className="qr-link-hint">{HINTS[role]}</p>}
      <Problem text={problem} />
      {phase !== 'working' && phase !== 'idle' && (
        <Button size="sm" variant={isShowing ? 'ghost' : 'default'} disabled={isBusy} onClick={newCode}>
          Show a new code
        </Button>
      )}
    </div>
  )
}

/** Every state of linking a device by QR code, in either direction. */
export function QrLinkPanel({ link, onDone }: { link: QrLink; onDone?: () => void }) {
  if (link.state.phase === 'confirm') return <ConfirmView link={link} />
  if (link.state.phase === 'done') return <DoneView link={link} onDone={onDone} />
  return <CodeView link={link} />
}
