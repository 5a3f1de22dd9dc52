import { useId, useState, type FormEvent } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { Button } from '../../ui/button.tsx'
import { FormError } from '../../ui/form-error.tsx'
import { Field, Input } from '../../ui/text-field.tsx'
import { rowCopy, type SettingDialogProps } from './setting-dialog.ts'
import { SettingsDialog } from './settings-dialog.tsx'
import { fieldOfAuthError, friendlyAuthError } from '../../ui/signing-in.ts'
import './account-dialogs.css'

const ITEM = 'account.changePassword'
const FAILED = 'Could not change your password.'

export function ChangePasswordDialog({ open, onClose }: SettingDialogProps) {
  const setToast = useAppStore((state) => state.setToast)
  const form = useId()
  const [current, setCurrent] = useState('')
  const [next, setNext] = useState('')
  const [repeated, setRepeated] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const { title, subtitle } = rowCopy(ITEM)
  const isReady = !isBusy && current !== '' && next !== '' && next === repeated

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!isReady) return
    setBusy(true)
    setError(null)
    try {
      const answer = await core().account.changePassword(current, next)
      if (answer.ok) {
        setToast({ message: 'Your password is changed.' })
        onClose()
      } else setError(friendlyAuthError(answer.error, FAILED))
    } catch (reason) {
      setError(friendlyAuthError(reason, FAILED))
    } finally {
      setBusy(false)
    }
  }

  return (
    <SettingsDialog
      open={open}
      onClose={onClose}
      title={title}
      description={subtitle}
      actions={
        <>
          <Button variant="outline" onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={form} disabled={!isReady}>
            {isBusy ? 'Saving…' : 'Change password'}
          </Button>
        </>
      }
    >
      <form id={form} className="account-form" onSubmit={(event) => void submit(event)}>
        <Field label="Current password">
          {(control) => (
            <Input
              {...control}
              data-autofocus
              type="password"
              autoComplete="current-password"
              value={current}
              onChange={(event) => setCurrent(event.target.value)}
            />
          )}
        </Field>
        <Field label="New password">
          {(control) => (
            <Input
              {...control}
              type="password"
              autoComplete="new-password"
              value={next}
              onChange={(event) => setNext(event.target.value)}
            />
          )}
        </Field>
        <Field
          label="Confirm new password"
          error={repeated !== '' && repeated !== next ? "The new passwords don't match." : null}
        >
          {(control) => (
            <Input
              {...control}
              type="password"
              autoComplete="new-password"
              value={repeated}
              onChange={(event) => setRepeated(event.target.value)}
            />
          )}
        </Field>
        <FormError
          text={error}
          field={/at least/.test(error ?? '') ? '[autocomplete="new-password"]' : fieldOfAuthError(error)}
        />
      </form>
    </SettingsDialog>
  )
}
