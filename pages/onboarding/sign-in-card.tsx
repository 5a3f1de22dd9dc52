import { useState, type FormEvent } from 'react'
import { core } from '../bridge/vellumate.ts'
import { Button } from '../ui/button.tsx'
import { GoogleIcon } from '../ui/google-icon.tsx'
import { FormError } from '../ui/form-error.tsx'
import { OrDivider } from '../ui/or-divider.tsx'
import { fieldOfAuthError, type SignInMode, type useSigningIn } from '../ui/signing-in.ts'
import { Input } from '../ui/text-field.tsx'
import './sign-in-card.css'

const WORDS = {
  signin: { submit: 'Sign in', busy: 'Signing in…', other: 'Need an account? Sign up' },
  signup: { submit: 'Create account', busy: 'Creating…', other: 'Have an account? Sign in' },
} as const

export interface SignInCardProps {
  stage: ReturnType<typeof useSigningIn>['stage']
  /** Why the last attempt failed. */
  error: string | null
  onForgetError: () => void
  onGoogle: () => void
  onEmail: (email: string, password: string, mode: SignInMode) => void
  onMaybeLater: () => void
}

/** Offers an account without asking for one. */
export function SignInCard({ stage, error, onForgetError, onGoogle, onEmail, onMaybeLater }: SignInCardProps) {
  const [mode, setMode] = useState<SignInMode | null>(null)
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  const { hasGoogleSignIn } = core().app
  const isBusy = stage === 'signing in'

  function turnTo(next: SignInMode | null) {
    setMode(next)
    onForgetError()
  }

  const problem = <FormError text={error} field={fieldOfAuthError(error)} />
  if (!mode) {
    return (
      <div className="sign-in-card">
        {hasGoogleSignIn && (
          <>
            <Button busy={stage !== null} icon={GoogleIcon} onClick={onGoogle}>
              {stage ? 'Opening…' : 'Continue with Google'}
            </Button>
            <OrDivider />
          </>
        )}
        <Button variant={hasGoogleSignIn ? 'outline' : 'default'} disabled={isBusy} onClick={() => turnTo('signin')}>
          Continue with email
        </Button>
        {problem}
        <button type="button" className="text-link" onClick={onMaybeLater}>
          Maybe later — stay local
        </button>
      </div>
    )
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    if (mode && email.trim() && password && !isBusy) onEmail(email.trim(), password, mode)
  }
  const { submit: label, busy, other } = WORDS[mode]
  return (
    <form className="sign-in-card" onSubmit={submit}>
      <Input
        autoFocus
        required
        type="email"
        aria-label="Email"
        placeholder="ann@example.com"
        autoComplete="email"
        disabled={isBusy}
        value={email}
        onChange={(event) => setEmail(event.target.value)}
      />
      <Input
        required
        type="password"
        aria-label="Password"
        placeholder="Password"
        autoComplete={mode === 'signin' ? 'current-password' : 'new-password'}
        disabled={isBusy}
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      {problem}
      <Button type="submit" busy={isBusy}>
        {isBusy ? busy : label}
      </Button>
      <div className="sign-in-links">
        <button type="button" className="text-link" onClick={() => turnTo(mode === 'signin' ? 'signup' : 'signin')}>
          {other}
        </button>
        <button type="button" className="text-link" onClick={() => turnTo(null)}>
          Back
        </button>
      </div>
    </form>
  )
}
