import { useEffect, useId, useRef, useState, type FormEvent } from 'react'
import { E2EE_APPROVAL_MIN_VERSIONS, E2EE_PASSWORD_ONLY_ERROR } from '../../../packages/shared/device-linking.ts'
import type { SyncState } from '../../../packages/shared/sync-records.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { ComparisonCode } from '../../ui/comparison-code.tsx'
import { QrCodeIcon } from '../../ui/icons.tsx'
import { Field, Input } from '../../ui/text-field.tsx'
import { rowCopy, type SettingDialogProps } from '../dialogs/setting-dialog.ts'
import { SettingsDialog } from '../dialogs/settings-dialog.tsx'
import { useModel } from '../model/settings-model.ts'
import { useQrLink } from './qr-link.ts'
import { QrLinkPanel } from './qr-link-panel.tsx'
import './unlock-dialog.css'

/** A locked device needs the key; one that only the password vouches for has to prove its key. */
type UnlockMode = 'unlock' | 'verify'

const WORDS = {
  unlock: { item: 'encryption.unlock', submit: 'Unlock', failed: 'That recovery code did not unlock this device.' },
  verify: {
    item: 'encryption.verifyDevice',
    submit: 'Verify',
    failed: 'That recovery code did not verify this device.',
  },
} as const

const APPROVER_HINT = `Approving with a code needs Vellumate ${E2EE_APPROVAL_MIN_VERSIONS.desktop} or later on a computer that is already unlocked. No computer nearby? Show a QR code below and scan it with your unlocked phone, or use your recovery code.`

function ApprovalBox({ handoffCode, error }: SyncState) {
  return (
    <section className="unlock-box">
      <h3>Approve from another device</h3>
      <p>
        Open Vellumate on a device that is already unlocked and choose Allow. This computer keeps asking on its own.
      </p>
      {handoffCode && (
        <>
          <p>Check the code matches on the other device:</p>
          <ComparisonCode code={handoffCode} />
        </>
      )}
      <p className="field-hint">{APPROVER_HINT}</p>
      {/declined/i.test(error ?? '') && (
        <Button
          size="sm"
          variant="secondary"
          onClick={() =>
            void core()
              .e2ee.retryHandoff()
              .catch(() => {})
          }
        >
          Ask my other device again
        </Button>
      )}
    </section>
  )
}

function QrUnlock({ open, isShown, setShown }: { open: boolean; isShown: boolean; setShown: (on: boolean) => void }) {
  const link = useQrLink('request', open && isShown)
  const box = useRef<HTMLElement>(null)
  useEffect(() => {
    if (isShown) box.current?.scrollIntoView({ block: 'start' })
  }, [isShown])

  return (
    <>
      {isShown && (
        <section ref={box} className="unlock-box">
          <QrLinkPanel link={link} />
        </section>
      )}
      <Button
        variant="secondary"
        icon={QrCodeIcon}
        className="unlock-qr"
        aria-expanded={isShown}
        onClick={() => setShown(!isShown)}
      >
        {isShown ? 'Hide the QR code' : 'Show a QR code to scan with your phone'}
      </Button>
    </>
  )
}

export function UnlockDialog({ mode, open, onClose }: SettingDialogProps & { mode: UnlockMode }) {
  const { sync, setStatus } = useModel()
  const form = useId()
  const [code, setCode] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [isQrShown, setQrShown] = useState(false)
  const { item, submit: label, failed } = WORDS[mode]
  const { title, subtitle } = rowCopy(item)
  const isReady = !isBusy && code.trim() !== ''

  // Encryption was turned off elsewhere: no code opens anything any more, and the page below says what to do.
  const isPointless = sync?.e2eeBlocked === 'keywrap-removed'
  useEffect(() => {
    if (open && isPointless) onClose()
  }, [open, isPointless, onClose])

  // However the key came here: by the code below, from another device or by QR code.
  const isDone = sync?.e2ee === 'unlocked' && (mode === 'unlock' || !sync.e2eePasswordOnly)
  useEffect(() => {
    if (!open || !isDone) return
    setStatus(item, { state: 'saved', at: Date.now() })
    onClose()
  }, [open, isDone, item, setStatus, onClose])

  async function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault()
    const field = event.currentTarget.querySelector('input')
    const refuse = (reason: string) => {
      setError(reason)
      field?.focus()
    }
    if (!isReady) return
    setBusy(true)
    setError(null)
    try {
      const answer = await core().e2ee.unlock(code)
      if (answer.ok) setCode('')
      else refuse(answer.error || failed)
    } catch (reason) {
      refuse(errorText(reason, 'Something went wrong. Try again.'))
    } finally {
      setBusy(false)
    }
  }

  return (
    <SettingsDialog
      open={open}
      onClose={onClose}
      className="unlock-dialog"
      title={title}
      description={subtitle}
      actions={
        <>
          <Button variant="outline" onClick={onClose}>
            Close
          </Button>
          <Button type="submit" form={form} disabled={!isReady}>
            {isBusy ? 'Checking…' : label}
          </Button>
        </>
      }
    >
      <div className="unlock">
        {mode === 'verify' && <p>{E2EE_PASSWORD_ONLY_ERROR}</p>}
        {mode === 'unlock' && sync && !sync.e2eeBlocked && (
          <>
            {/* A camera needs the whole QR code, and the window has no room for both: the code to compare goes below. */}
            {!isQrShown && <ApprovalBox {...sync} />}
            <QrUnlock open={open} isShown={isQrShown} setShown={setQrShown} />
            {isQrShown && sync.handoffCode && <ApprovalBox {...sync} />}
          </>
        )}
        <form id={form} onSubmit={(event) => void submit(event)}>
          <Field
            label="Recovery code"
            error={error}
            hint="Lost your code? A device that is already unlocked can issue a new one without touching your clips."
          >
            {(control) => (
              <Input
                {...control}
                data-autofocus
                className="unlock-code"
                placeholder="XXXX-XXXX-XXXX-XXXX-XXXX"
                value={code}
                onChange={(event) => setCode(event.target.value)}
              />
            )}
          </Field>
        </form>
      </div>
    </SettingsDialog>
  )
}
