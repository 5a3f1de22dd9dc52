import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import {
  isPeopleShareEnabled,
  recentPeopleForPicker,
  refusalToShare,
  type SharePerson,
} from '../../../packages/shared/cloud-clips.ts'
import type { SyncState } from '../../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { FolderIcon, PlusIcon, SearchIcon, UserIcon, WarningIcon, type Icon } from '../../ui/icons.tsx'
import { useLayer } from '../../ui/layers.ts'
import { Spinner } from '../../ui/spinner.tsx'
import { FormError } from '../../ui/form-error.tsx'
import { Input } from '../../ui/text-field.tsx'
import { refreshCollections } from '../collections/collection-commands.ts'
import './share-sheet.css'

const say = (message: string, durationMs: number) => useAppStore.getState().setToast({ message, durationMs })
const toastError = (message: string) => say(message, 4500)
const toastOk = (message: string) => say(message, 2200)

/** The answer of a sharing request; one that broke off counts as refused. */
const answered = <Answer extends { ok: boolean }>(request: Promise<Answer>, failure: string) =>
  request.catch((error: unknown) => ({ ok: false as const, error: errorText(error, failure) }))

/** Whether this account may share with people; not ready until the account is known. */
function usePeopleShareEnabled(): { ready: boolean; enabled: boolean } {
  const [isAdmin, setIsAdmin] = useState<boolean | null>(null)
  useEffect(() => {
    const { sync } = core()
    const follow = (state: SyncState) => setIsAdmin(state.isAdmin)
    sync.getState().then(follow, () => setIsAdmin(false))
    return sync.onState(follow)
  }, [])
  return { ready: isAdmin !== null, enabled: isPeopleShareEnabled(isAdmin ?? false) }
}

/** Enter in a field does what the button beside it does. */
const onEnter = (run: () => void) => (event: KeyboardEvent) => {
  if (event.key === 'Enter' && !event.nativeEvent.isComposing) run()
}

interface TargetProps {
  icon: Icon
  isBusy: boolean
  disabled: boolean
  onClick: () => void
  children: ReactNode
}

function Target({ icon: Glyph, isBusy, disabled, onClick, children }: TargetProps) {
  return (
    <button type="button" className="menu-item" disabled={disabled} onClick={onClick}>
      {isBusy ? <Spinner size={15} /> : <Glyph size={15} />}
      <span className="menu-item-text">{children}</span>
    </button>
  )
}

function ShareForm({ item, onClose }: { item: ClipboardListItem; onClose: () => void }) {
  const collections = useAppStore((state) => state.collections)
  const [people, setPeople] = useState<SharePerson[]>([])
  const [email, setEmail] = useState('')
  const [found, setFound] = useState<SharePerson | null>(null)
  const [isLooking, setLooking] = useState(false)
  /** Why nobody was found. */
  const [problem, setProblem] = useState<string | null>(null)
  /** The target of the running request: a person's or a collection's id, or "new". */
  const [busy, setBusy] = useState<string | null>(null)
  const [newName, setNewName] = useState<string | null>(null)
  const refusal = refusalToShare(item)
  const disabled = refusal !== null || busy !== null

  useEffect(() => {
    core()
      .share.people()
      .then(setPeople, () => {})
  }, [])

  async function lookUp() {
    if (disabled || isLooking) return
    setLooking(true)
    setFound(null)
    setProblem(null)
    const answer = await answered(core().share.lookup(email), 'Lookup failed')
    if (!answer.ok) setProblem(answer.error || 'Lookup failed')
    else if ('user' in answer && answer.user) setFound(answer.user)
    else setProblem('No Vellumate account for that email.')
    setLooking(false)
  }

  async function send(target: string, request: Promise<IpcResult>, done: string) {
    setBusy(target)
    const answer = await answered(request, 'Share failed')
    if (answer.ok) {
      toastOk(done)
      onClose()
    } else toastError(answer.error || 'Share failed')
    setBusy(null)
  }

  const sendTo = ({ uid, email: address }: SharePerson) =>
    send(uid, core().share.sendToInbox(uid, item.id), `Sent to ${address}`)

  async function shareWithNew() {
    const name = newName?.trim()
    if (!name || disabled) return
    setBusy('new')
    const created = await answered(core().share.createCollection(name), 'Could not create collection')
    if (!created.ok || !created.collection) {
      toastError((!created.ok && created.error) || 'Could not create collection')
    } else {
      const failure = 'Created, but sharing the clip failed'
      const shared = await answered(core().share.toCollection(created.collection.id, item.id), failure)
      if (shared.ok) {
        await refreshCollections().catch(() => {})
        toastOk(`Shared to ${name}`)
        onClose()
      } else toastError(shared.error || failure)
    }
    setBusy(null)
  }

  const recent = recentPeopleForPicker(people, email)
  const shared = collections.filter(({ kind }) => kind === 'shared')
  return (
    <>
      <h2>Share</h2>
      {refusal && (
        <p className="share-warning">
          <WarningIcon size={15} />
          {refusal}
        </p>
      )}
      <div className="share-field">
        <Input
          type="email"
          aria-label="Email"
          placeholder="Email…"
          disabled={disabled}
          value={email}
          onChange={(event) => {
            setEmail(event.target.value)
            setFound(null)
            setProblem(null)
          }}
          onKeyDown={onEnter(() => void lookUp())}
        />
        {isLooking ? (
          <Spinner size={16} label="Looking for the person" />
        ) : (
          <IconButton icon={SearchIcon} label="Find person" disabled={disabled} onClick={() => void lookUp()} />
        )}
      </div>
      <FormError text={problem} field='[type="email"]' />
      {found && (
        <Button
          className="share-found"
          size="sm"
          disabled={disabled}
          busy={busy === found.uid}
          onClick={() => void sendTo(found)}
        >
          Send to {found.displayName || found.email}
        </Button>
      )}
      {recent.length > 0 && <h3>Recent</h3>}
      {recent.map((person) => (
        <Target
          key={person.uid}
          icon={UserIcon}
          isBusy={busy === person.uid}
          disabled={disabled}
          onClick={() => void sendTo(person)}
        >
          {person.displayName || person.email}
        </Target>
      ))}
      {shared.length > 0 && <h3>Collections</h3>}
      {shared.map(({ id, name }) => (
        <Target
          key={id}
          icon={FolderIcon}
          isBusy={busy === id}
          disabled={disabled}
          onClick={() => void send(id, core().share.toCollection(id, item.id), `Added to ${name}`)}
        >
          {name}
        </Target>
      ))}
      {newName === null ? (
        <Target icon={PlusIcon} isBusy={false} disabled={disabled} onClick={() => setNewName('')}>
          New shared collection…
        </Target>
      ) : (
        <div className="share-field">
          <Input
            autoFocus
            aria-label="Collection name"
            placeholder="Collection name…"
            disabled={disabled}
            value={newName}
            onChange={(event) => setNewName(event.target.value)}
            onKeyDown={onEnter(() => void shareWithNew())}
          />
          {busy === 'new' ? (
            <Spinner size={16} label="Creating the collection" />
          ) : (
            <IconButton icon={PlusIcon} label="Create" disabled={disabled} onClick={() => void shareWithNew()} />
          )}
        </div>
      )}
    </>
  )
}

/** Sends one clip to a person or into a shared collection. Closes by itself for accounts that cannot share with people. */
export function ShareSheetPanel({ item, onClose }: { item: ClipboardListItem; onClose: () => void }) {
  const { ready, enabled } = usePeopleShareEnabled()
  const root = useRef<HTMLDivElement>(null)
  useLayer({ open: enabled, onClose, root })

  useEffect(() => {
    if (ready && !enabled) onClose()
  }, [ready, enabled, onClose])
  useEffect(() => {
    if (enabled) (root.current?.querySelector<HTMLElement>('input:enabled') ?? root.current)?.focus()
  }, [enabled])

  if (!enabled) return null
  return (
    <div ref={root} className="share-sheet" role="dialog" aria-label="Share" tabIndex={-1}>
      <ShareForm item={item} onClose={onClose} />
    </div>
  )
}
