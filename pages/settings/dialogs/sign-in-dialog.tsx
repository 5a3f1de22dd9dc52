import { useId, useState, type FormEvent } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { OrDivider } from '../../ui/or-divider.tsx'
import { GoogleIcon } from '../../ui/google-icon.tsx'
import { FormError } from '../../ui/form-error.tsx'
import { Field, Input } from '../../ui/text-field.tsx'
import { useNav } from '../model/settings-navigation.ts'
import { rowCopy, type SettingDialogProps } from './setting-dialog.ts'
import { SettingsDialog } from './settings-dialog.tsx'
import { fieldOfAuthError, useSigningIn, type SignInMode } from '../../ui/signing-in.ts'
import './account-dialogs.css'

const WORDS = {
  signin: { submit: 'Sign in', other: 'New here? Create an account' },
  signup: { submit: 'Create account', other: 'Have an account? Sign in' },
} as const

export function SignInDialog({ open, onClose }: SettingDialogProps) {
  const { openDialog } = useNav()
  const form = useId()
  const [mode, setMode] = useState<SignInMode>('signin')
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  const { stage, error, setError, withGoogle, withEmail } = useSigningIn()
  const isBusy = stage === 'signing in'
  const { title, subtitle } = rowCopy('account.signIn')
  const isReady = !isBusy && email.trim() !== '' && password !== ''

  async function closeAfter(signIn: Promise<boolean>) {
    if (!(await signIn)) return
    onClose()
    // On a further device of an encrypted account no clip arrives before it has the key.
    const { e2ee, e2eeBlocked } = await core().sync.getState()
    if (e2ee === 'locked' && !e2eeBlocked) openDialog('encryption.unlock')
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    if (isReady) void closeAfter(withEmail(mode, email.trim(), password))
  }

  return (
    <SettingsDialog
      open={open}
      onClose={onClose}
      title={mode === 'signin' ? title : 'Create your account'}
      description={subtitle}
      actions={
        <>
          <button
            type="button"
            className="text-link account-mode"
            onClick={() => {
              setMode(mode === 'signin' ? 'signup' : 'signin')
              setError(null)
            }}
          >
            {WORDS[mode].other}
          </button>
          <Button type="submit" form={form} disabled={!isReady}>
            {isBusy ? 'Working…' : WORDS[mode].submit}
          </Button>
        </>
      }
    >
      <div className="account-form">
        {core().app.hasGoogleSignIn && (
          <>
            <Button
              variant="outline"
              icon={GoogleIcon}
              disabled={stage !== null}
              onClick={() => void closeAfter(withGoogle())}
            >
              Continue with Google
            </Button>
            <OrDivider />
          </>
        )}
        <form id={form} className="account-form" onSubmit={submit}>
          <Field label="Email">
            {(control) => (
              <Input
                {...control}
                data-autofocus
                type="email"
                autoComplete="email"
                value={email}
                onChange={(event) => setEmail(event.target.value)}
              />
            )}
          </Field>
          <Field label="Password">
            {(control) => (
              <Input
                {...control}
                type="password"
                autoComplete={mode === 'signin' ? 'current-password' : 'new-password'}
                value={password}
                onChange={(event) => setPassword(event.target.value)}
              />
            )}
          </Field>
          <FormError text={error} field={fieldOfAuthError(error)} />
        </form>
      </div>
    </SettingsDialog>
  )
}
