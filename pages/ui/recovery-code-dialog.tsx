import { useState } from 'react'
import { core } from '../bridge/vellumate.ts'
import { useCopiedSign } from './copied-sign.ts'
import { Button } from './button.tsx'
import { Dialog } from './dialog.tsx'
import { CheckIcon, CopyIcon } from './icons.tsx'
import { useSyncState } from './sync-state.ts'
import './recovery-code-dialog.css'

/**
 * Asks the user to keep a new recovery code. It follows the sync state, so that it shows in every window,
 * and closes in all of them once the core no longer has a code to show.
 */
export function RecoveryCodeDialog() {
  const { e2eeRecoveryCode: code = null, e2eeReplacedCode } = useSyncState() ?? {}
  const [savedCode, setSavedCode] = useState<string | null>(null)
  const isSaved = savedCode === code
  const [isCopied, showCopied] = useCopiedSign()

  const copy = () =>
    navigator.clipboard.writeText(code ?? '').then(
      () => showCopied(),
      () => {},
    )

  if (code && code === e2eeReplacedCode)
    return (
      <Dialog
        open
        title="This recovery code was replaced"
        description="Another of your devices has issued a newer one. Save the code that it shows: the one that stood here no longer works."
        actions={<Button onClick={() => void core().e2ee.ackRecovery()}>OK</Button>}
      />
    )
  return (
    <Dialog
      open={code !== null}
      title="Save your recovery code"
      actions={
        <>
          <Button variant="secondary" icon={isCopied ? CheckIcon : CopyIcon} onClick={() => void copy()}>
            {isCopied ? 'Copied' : 'Copy'}
          </Button>
          <Button disabled={!isSaved} onClick={() => void core().e2ee.ackRecovery()}>
            I&apos;ve saved it
          </Button>
        </>
      }
    >
      <p>
        {`Cloud sync is end-to-end encrypted. This code unlocks your history on another device or browser. It's also pinned in your local history — search "recovery". We don't store it in the cloud; any already-unlocked trusted device can issue a replacement without deleting your history.`}
      </p>
      <code className="recovery-code">{code}</code>
      <label className="recovery-check">
        <input
          type="checkbox"
          checked={isSaved}
          onChange={(event) => setSavedCode(event.target.checked ? code : null)}
        />
        I saved this code somewhere safe
      </label>
    </Dialog>
  )
}
