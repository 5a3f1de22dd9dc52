import { useEffect, useState } from 'react'
import { core } from '../bridge/vellumate.ts'
import { Button } from '../ui/button.tsx'
import './permissions-panel.css'

/** The system tells nobody when the user turns its switch. */
const ASK_AGAIN_MS = 1500

/** Asks for the permission that lets macOS paste for the user. */
export function PermissionsPanel() {
  const [isGranted, setGranted] = useState(false)
  const [isRequested, setRequested] = useState(false)

  useEffect(() => {
    let isGone = false
    const ask = () =>
      core()
        .permissions.status()
        .then(
          ({ accessibility }) => void (isGone || setGranted(accessibility)),
          () => {}, // The next one may succeed.
        )
    void ask()
    const timer = setInterval(() => void ask(), ASK_AGAIN_MS)
    return () => {
      isGone = true
      clearInterval(timer)
    }
  }, [])

  function request() {
    setRequested(true)
    core()
      .permissions.requestAccessibility()
      .catch(() => {}) // The status shows whether it was granted.
  }

  return (
    <>
      <p className="step-lead" aria-live="polite">
        With Accessibility access, picking a clip pastes it straight into the app you’re in — no extra ⌘V. Without it,
        clips still land on your clipboard; you just paste manually.
      </p>
      <div className="permission" role="status">
        <span className="permission-badge" data-granted={isGranted || undefined}>
          {isGranted ? '✓' : '·'}
        </span>
        <div>
          <strong>Accessibility · auto-paste</strong>
          <p>
            {isGranted
              ? 'Granted — paste is instant.'
              : isRequested
                ? 'Flip the Vellumate switch in the System Settings window that just opened, then come back.'
                : 'Not granted yet'}
          </p>
        </div>
        {!isGranted && (
          <Button size="sm" data-autofocus onClick={request}>
            {isRequested ? 'Open again' : 'Enable'}
          </Button>
        )}
      </div>
      <p className="step-note">
        Heads up: the first screenshot you take may trigger a one-time macOS prompt for Desktop-folder access — that’s
        Vellumate catching screenshots instantly. Allow it once and you’re set.
      </p>
    </>
  )
}
