import { useId, useRef, useState, type FormEvent, type ReactNode } from 'react'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import type { SyncState } from '../../../packages/shared/sync-records.ts'
import { core } from '../../bridge/vellumate.ts'
import { isSidebar, useAppStore } from '../../store/app-store.ts'
import { Avatar } from '../../ui/avatar.tsx'
import { Button } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { FormError } from '../../ui/form-error.tsx'
import { GoogleIcon } from '../../ui/google-icon.tsx'
import { ChevronDownIcon, CloudIcon, RefreshIcon, SettingsIcon, SignOutIcon, UserIcon } from '../../ui/icons.tsx'
import { InviteSharePanel } from '../../ui/invite-share-panel.tsx'
import { openSettings } from '../../ui/open-settings.ts'
import { OrDivider } from '../../ui/or-divider.tsx'
import { Popover } from '../../ui/popover.tsx'
import { fieldOfAuthError, useSigningIn, type SignInMode } from '../../ui/signing-in.ts'
import { Switch } from '../../ui/switch.tsx'
import { useSyncState } from '../../ui/sync-state.ts'
import { Input } from '../../ui/text-field.tsx'
import './account-menu.css'

const STATUS_TEXTS: Record<SyncState['status'], string> = {
  synced: 'Synced',
  syncing: 'Syncing…',
  offline: 'Offline — will sync when you reconnect',
  error: 'Sync hit a problem',
}

async function follow(answer: Promise<AppSettings>) {
  useAppStore.getState().setSettings(await answer)
}

/** A failed change leaves the switch as it was; what is wrong with sync shows as its state. */
const attempt = (work: () => Promise<unknown>) =>
  void work().catch((error: unknown) => console.warn('[account] a change did not go through', error))

function useSignIn() {
  const [step, setStep] = useState<'choosing' | 'email'>('choosing')
  const [mode, setMode] = useState<SignInMode>('signin')
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  const [hasTried, setTried] = useState(false)
  const { stage, error, setError, ...signIn } = useSigningIn()

  function goTo(next: typeof step) {
    setStep(next)
    setError(null)
  }
  function turnTo(next: SignInMode) {
    setMode(next)
    setError(null)
  }
  const fields = { mode, turnTo, email, setEmail, password, setPassword }
  function withGoogle() {
    setTried(true)
    void signIn.withGoogle()
  }
  async function withEmail() {
    setTried(true)
    // Or the next person would find it here after "Sign out".
    if (await signIn.withEmail(mode, email, password, 'Authentication failed')) setPassword('')
  }
  return { ...fields, step, goTo, error, stage, hasTried, withGoogle, withEmail }
}

type SignIn = ReturnType<typeof useSignIn>

function EmailFields({ signIn }: { signIn: SignIn }) {
  const { mode, turnTo, email, setEmail, password, setPassword, stage } = signIn
  const modeButton = (one: SignInMode, label: string) => (
    <Button
      size="sm"
      variant={mode === one ? 'default' : 'outline'}
      aria-pressed={mode === one}
      onClick={() => turnTo(one)}
    >
      {label}
    </Button>
  )
  const submit = (event: FormEvent) => {
    event.preventDefault()
    void signIn.withEmail()
  }
  return (
    <form className="account-fields" noValidate onSubmit={submit}>
      <div className="account-modes">
        <button type="button" className="text-link" onClick={() => signIn.goTo('choosing')}>
          Back
        </button>
        {modeButton('signin', 'Sign in')}
        {modeButton('signup', 'Create account')}
      </div>
      <Input
        autoFocus
        type="email"
        aria-label="Email"
        placeholder="Email"
        autoComplete="email"
        value={email}
        onChange={(event) => setEmail(event.target.value)}
      />
      <Input
        type="password"
        aria-label="Password"
        placeholder="Password"
        autoComplete={mode === 'signin' ? 'current-password' : 'new-password'}
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      <Button type="submit" icon={CloudIcon} aria-disabled={stage === 'signing in'}>
        {mode === 'signin' ? 'Sign in' : 'Create account'}
      </Button>
    </form>
  )
}

/** `reason` tells why someone who had signed in has to do it again. */
function SignedOut({ signIn, reason }: { signIn: SignIn; reason: string | null }) {
  const isOpening = signIn.stage !== null
  const { hasGoogleSignIn } = core().app
  return (
    <>
      <header>
        <strong>Sign in to sync</strong>
        <p>{(!signIn.hasTried && reason) || 'Your clipboard, on every device.'}</p>
      </header>
      {signIn.step === 'email' ? (
        <EmailFields signIn={signIn} />
      ) : (
        <>
          {hasGoogleSignIn && (
            <>
              <Button variant="secondary" icon={GoogleIcon} busy={isOpening} onClick={signIn.withGoogle}>
                {isOpening ? 'Opening Google…' : 'Continue with Google'}
              </Button>
              <OrDivider />
            </>
          )}
          <Button variant={hasGoogleSignIn ? 'outline' : 'default'} onClick={() => signIn.goTo('email')}>
            Continue with email
          </Button>
        </>
      )}
      <FormError text={signIn.error} field={fieldOfAuthError(signIn.error)} />
    </>
  )
}

interface SyncToggleRowProps {
  label: string
  description: string
  checked: boolean
  onChange: (on: boolean) => void
  stacked: boolean
}

function SyncToggleRow({ label, description, checked, onChange, stacked }: SyncToggleRowProps) {
  const id = useId()
  return (
    <div className={classNames('sync-toggle', stacked && 'sync-toggle-stacked')}>
      <strong id={id}>{label}</strong>
      <p id={`${id}-description`}>{description}</p>
      <Switch checked={checked} onChange={onChange} aria-labelledby={id} aria-describedby={`${id}-description`} />
    </div>
  )
}

const timeOfDay = (time: number) => new Date(time).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })

function SignedIn({ sync, onOpenSettings }: { sync: SyncState; onOpenSettings: () => void }) {
  const stacked = useAppStore(isSidebar)
  const syncs = useAppStore((state) => state.settings?.cloudSyncEnabled ?? false)
  const copiesRemote = useAppStore((state) => state.settings?.autoCopyRemoteClipboard ?? false)
  const [isResyncing, setResyncing] = useState(false)
  const { email, displayName, photoURL, status, lastSyncedAt, error } = sync
  const { settings } = core()

  const switchSync = (on: boolean) =>
    attempt(async () => {
      await (on ? core().sync.enable() : core().sync.disable())
      await follow(settings.update({ cloudSyncEnabled: on }))
    })
  const resync = () =>
    attempt(async () => {
      setResyncing(true)
      await core()
        .sync.resync()
        .finally(() => setResyncing(false))
    })
  const signOut = () =>
    attempt(async () => {
      await core().sync.signOut()
      await follow(settings.get())
    })

  return (
    <>
      <header className="account-head">
        <Avatar photoURL={photoURL} name={displayName} email={email} size={40} />
        <div>
          <strong>{displayName || email}</strong>
          <p role="status">{STATUS_TEXTS[status] + (lastSyncedAt ? ` · ${timeOfDay(lastSyncedAt)}` : '')}</p>
        </div>
      </header>
      {status === 'error' && error && (
        <div className="account-problem" role="alert">
          {error}
          {sync.e2ee === 'locked' ? (
            <button
              type="button"
              className="text-link"
              onClick={() => openSettings({ item: sync.e2eeBlocked ? 'encryption.status' : 'encryption.unlock' })}
            >
              {sync.e2eeBlocked ? 'Review…' : 'Unlock…'}
            </button>
          ) : (
            <button type="button" className="text-link" onClick={() => attempt(() => core().sync.resync())}>
              Retry sync
            </button>
          )}
        </div>
      )}
      <SyncToggleRow
        label="Cloud sync"
        description="Sync history across devices"
        checked={syncs}
        onChange={switchSync}
        stacked={stacked}
      />
      <SyncToggleRow
        label="Universal clipboard"
        description="Auto-copy remote clips to this device"
        checked={copiesRemote}
        onChange={(on) => attempt(() => follow(settings.update({ autoCopyRemoteClipboard: on })))}
        stacked={stacked}
      />
      <InviteSharePanel />
      <div className="account-actions">
        <Button size="sm" variant="secondary" icon={SettingsIcon} onClick={onOpenSettings}>
          Settings
        </Button>
        <Button
          size="sm"
          variant="secondary"
          icon={RefreshIcon}
          busy={isResyncing}
          disabled={!syncs || isResyncing}
          data-tooltip="Re-upload this device's history to the cloud"
          onClick={resync}
        >
          {isResyncing ? 'Syncing…' : 'Re-sync'}
        </Button>
      </div>
      <Button size="sm" variant="ghost" icon={SignOutIcon} onClick={signOut}>
        Sign out
      </Button>
    </>
  )
}

interface AccountMenuProps {
  onOpenSettings: () => void
  /** A small round button, for the sidebar. */
  compact?: boolean
}

/** Who is signed in and how sync does; signed out, the way in. */
export function AccountMenu({ onOpenSettings, compact = false }: AccountMenuProps) {
  const opener = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  const sync = useSyncState()
  const signIn = useSignIn()
  const account = sync?.userId ? sync : null

  function toggle() {
    if (!isOpen) signIn.goTo('choosing')
    setOpen(!isOpen)
  }

  let face: ReactNode
  if (account) face = <Avatar photoURL={account.photoURL} name={account.displayName} email={account.email} />
  else face = compact ? <UserIcon size={16} /> : 'Sign in'
  const name = account ? `Signed in as ${account.email}` : 'Sign in'
  return (
    <>
      <button
        ref={opener}
        type="button"
        className={classNames('account-button', compact && 'account-button-compact')}
        aria-label={name}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        data-tooltip={compact ? (account ? account.email || 'Account' : 'Sign in') : undefined}
        onClick={toggle}
      >
        {face}
        {!compact && <ChevronDownIcon size={13} />}
      </button>
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        opener={opener}
        align="end"
        role="dialog"
        aria-label="Account"
        className="account-menu"
      >
        {account ? (
          <SignedIn sync={account} onOpenSettings={onOpenSettings} />
        ) : (
          <SignedOut signIn={signIn} reason={sync?.error ?? null} />
        )}
      </Popover>
    </>
  )
}
