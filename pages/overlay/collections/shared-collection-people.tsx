import { useEffect, useState } from 'react'
import type { SharedCollectionMember } from '../../../packages/shared/cloud-clips.ts'
import type { Collection } from '../../../packages/shared/search-filters.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { IconButton } from '../../ui/button.tsx'
import { CloseIcon, UserPlusIcon, UsersIcon } from '../../ui/icons.tsx'
import { FormError } from '../../ui/form-error.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { Input } from '../../ui/text-field.tsx'
import { refreshCollections } from './collection-commands.ts'
import './shared-collection-people.css'

/** More would leave no room for their names. */
const REMOVABLE = 3

const nameOf = ({ email, uid }: SharedCollectionMember) => email || uid

function People({ collection }: { collection: Collection }) {
  const { id, memberCount, shareRole } = collection
  const setToast = useAppStore((state) => state.setToast)
  const [members, setMembers] = useState<SharedCollectionMember[]>([])
  const [email, setEmail] = useState('')
  const [busy, setBusy] = useState(false)
  /** Why nobody was added. */
  const [problem, setProblem] = useState<string | null>(null)

  // Whatever others change in the collection comes as a new record of it.
  useEffect(() => {
    let isWanted = true
    const show = (list: SharedCollectionMember[]) => isWanted && setMembers(list)
    core()
      .share.members(id)
      .then(show, () => show([]))
    return () => {
      isWanted = false
    }
  }, [id, collection])

  const say = (message: string) => setToast({ message, durationMs: 4500 })

  async function change(request: Promise<IpcResult>, failure: string, refuse = say): Promise<boolean> {
    setBusy(true)
    setProblem(null)
    const answer = await request.catch((error: unknown) => ({ ok: false as const, error: errorText(error, failure) }))
    if (answer.ok) await refreshCollections().catch(() => {})
    else refuse(answer.error || failure)
    setBusy(false)
    return answer.ok
  }

  async function add() {
    const person = email.trim()
    if (!person || busy) return
    if (await change(core().share.addMember(id, person), 'Could not add person', setProblem)) setEmail('')
  }

  const names = members.map(nameOf).join(', ') || `${memberCount ?? 1} people`
  return (
    <div className="shared-people">
      <UsersIcon size={14} />
      <span className="shared-people-names" data-tooltip={names}>
        {names}
      </span>
      {shareRole === 'owner' && (
        <>
          {members
            .filter(({ role }) => role !== 'owner')
            .slice(0, REMOVABLE)
            .map((member) => (
              <button
                key={member.uid}
                type="button"
                className="shared-people-member"
                aria-label={`Remove ${nameOf(member)}`}
                data-tooltip={`Remove ${nameOf(member)}`}
                disabled={busy}
                onClick={() => void change(core().share.removeMember(id, member.uid), 'Could not remove person')}
              >
                {nameOf(member).split('@')[0]}
                <CloseIcon size={11} />
              </button>
            ))}
          <form
            className="shared-people-add"
            onSubmit={(event) => {
              event.preventDefault()
              void add()
            }}
          >
            <FormError text={problem} field="input" />
            <Input
              aria-label="Add by email"
              placeholder="Add by email…"
              value={email}
              onChange={(event) => {
                setEmail(event.target.value)
                setProblem(null)
              }}
            />
            {busy ? (
              <Spinner size={14} label="Changing the people" />
            ) : (
              <IconButton icon={UserPlusIcon} label="Add person" size="sm" onClick={() => void add()} />
            )}
          </form>
        </>
      )}
    </div>
  )
}

/** The people of the shared collection that is open. */
export function SharedCollectionPeople() {
  const collection = useAppStore((state) => state.collections.find(({ id }) => id === state.selectedCollectionId))
  return collection?.kind === 'shared' ? <People key={collection.id} collection={collection} /> : null
}
