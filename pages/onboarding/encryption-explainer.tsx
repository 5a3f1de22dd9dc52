import { useState } from 'react'
import {
  ENCRYPTION_DEMO_HEADLINE,
  ENCRYPTION_DEMO_SAMPLE,
  ENCRYPTION_DEMO_SUBHEAD,
  ENCRYPTION_EXPLAIN_STEPS,
} from '../../packages/shared/encryption-demo.ts'
import { CloudIcon, LaptopIcon, LockIcon } from '../ui/icons.tsx'
import { IconBubble } from './icon-bubble.tsx'
import { formatDemoCiphertext } from './scramble.ts'
import './encryption-scenes.css'

/** The same clip as this device has it and as the servers do; a press turns the card. */
function ViewCard() {
  const [isServer, setServer] = useState(false)
  const ViewIcon = isServer ? CloudIcon : LaptopIcon
  return (
    <button type="button" className="encryption-view" aria-live="polite" onClick={() => setServer(!isServer)}>
      <span className="encryption-label">
        <ViewIcon size={14} />
        {isServer ? 'On our servers' : 'On your device'}
        <em>{`Tap to ${isServer ? 'decrypt' : 'see the server view'}`}</em>
      </span>
      <code>{isServer ? formatDemoCiphertext(ENCRYPTION_DEMO_SAMPLE) : ENCRYPTION_DEMO_SAMPLE}</code>
      {isServer && (
        <small>Plus what sync needs: type, time, size, device and a fingerprint — never the clip itself.</small>
      )}
    </button>
  )
}

export function EncryptionExplainer() {
  return (
    <div className="encryption-explainer">
      <div className="encryption-claim">
        <IconBubble icon={LockIcon} small />
        <div>
          <strong>{ENCRYPTION_DEMO_HEADLINE}</strong>
          <p>{ENCRYPTION_DEMO_SUBHEAD}</p>
        </div>
      </div>
      <ViewCard />
      <ol className="encryption-steps">
        {ENCRYPTION_EXPLAIN_STEPS.map(({ title, body }, i) => (
          <li key={title}>
            <span aria-hidden="true">{i + 1}</span>
            <strong>{title}</strong>
            <p>{body}</p>
          </li>
        ))}
      </ol>
      <p className="step-note">
        The server also sees each clip’s type, times and size, and a fingerprint from which very short or well-known
        texts can be guessed.
      </p>
    </div>
  )
}
