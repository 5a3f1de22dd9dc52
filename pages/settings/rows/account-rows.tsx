import { useEffect } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { InviteSharePanel } from '../../ui/invite-share-panel.tsx'
import { schemaConfirm } from '../dialogs/setting-questions.ts'
import { useConfirm } from '../dialogs/confirm.tsx'
import { needsConfirm } from '../../../packages/shared/settings-catalogue/confirm-copy.ts'
import { formatDate } from '../model/row-texts.ts'
import { RowButton } from '../controls/row-button.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { failure, useModel } from '../model/settings-model.ts'
import { useNav } from '../model/settings-navigation.ts'
import './account-rows.css'

/** Between the wish to delete an account and its end. */
const DELETION_GRACE_MS = 7 * 24 * 3_600_000

function ProfileValue() {
  const { sync } = useModel()
  if (!sync?.userId) return null
  const name = sync.displayName?.trim()
  return (
    <div className="profile">
      {sync.photoURL && <img src={sync.photoURL} alt="" referrerPolicy="no-referrer" />}
      <div>
        {name && <strong>{name}</strong>}
        <div title={sync.email ?? undefined}>{sync.email}</div>
      </div>
    </div>
  )
}

function SignInAction({ row, disabled }: RowControlProps) {
  const { openDialog } = useNav()
  return (
    <RowButton itemId={row.item.id} variant="default" disabled={disabled} onClick={() => openDialog(row.item.id)}>
      Sign in
    </RowButton>
  )
}

function ChangePasswordAction({ row, disabled }: RowControlProps) {
  const { openDialog } = useNav()
  return (
    <RowButton itemId={row.item.id} disabled={disabled} onClick={() => openDialog(row.item.id)}>
      Change…
    </RowButton>
  )
}

function SignOutAction({ row, disabled }: RowControlProps) {
  const { ctx, run } = useModel()
  const confirm = useConfirm()
  async function signOut() {
    if (ctx && needsConfirm(row.item, ctx) && !(await confirm(schemaConfirm(row.item.id)))) return
    await run(row.item.id, () => core().sync.signOut(), { tick: false })
  }
  return (
    <RowButton itemId={row.item.id} disabled={disabled} onClick={() => void signOut()}>
      Sign out
    </RowButton>
  )
}

function DeleteAccountAction({ row, disabled }: RowControlProps) {
  const { id } = row.item
  const { run, sync, deletionStatus, setDeletionStatus, askDeletionStatus } = useModel()
  const confirm = useConfirm()
  const userId = sync?.userId
  useEffect(() => (userId ? askDeletionStatus() : undefined), [userId, askDeletionStatus])

  async function cancelDeletion() {
    const errorOf = failure('Could not cancel the deletion.')
    const done = await run(id, () => core().account.cancelDeletion(), { errorOf, tick: 'Canceled' })
    if (done) setDeletionStatus({ state: 'canceled', scheduledFor: null })
    else askDeletionStatus(true)
  }

  async function requestDeletion() {
    const date = formatDate(Date.now() + DELETION_GRACE_MS)
    if (!(await confirm(schemaConfirm(id, { date })))) return
    const answer = await run(id, () => core().account.requestDeletion(), {
      tick: false,
      errorOf: (result) => {
        if (result.ok && result.scheduledFor) return null
        return (!result.ok && result.error) || 'Could not schedule the deletion.'
      },
    })
    if (answer?.ok) setDeletionStatus({ state: 'pending', scheduledFor: answer.scheduledFor })
    else askDeletionStatus(true)
  }

  if (deletionStatus.state === 'pending') {
    return (
      <RowButton itemId={id} disabled={disabled} onClick={() => void cancelDeletion()}>
        Cancel deletion
      </RowButton>
    )
  }
  return (
    <RowButton itemId={id} variant="destructive" disabled={disabled} onClick={() => void requestDeletion()}>
      Delete account…
    </RowButton>
  )
}

function DeleteAccountDetail() {
  const { state, scheduledFor } = useModel().deletionStatus
  if (state !== 'pending' || !scheduledFor) return null
  return (
    <p className="text-danger">
      Deletion scheduled for {formatDate(scheduledFor)}. Export anything you want to keep before then.
    </p>
  )
}

/** Why someone who had signed in has to do it again, or why nothing arrives from the account. */
function AccountTrouble() {
  const { sync } = useModel()
  const { openDialog } = useNav()
  if (sync?.status !== 'error' || !sync.error) return null
  return (
    <>
      <p className="text-danger">{sync.error}</p>
      {sync.userId && sync.e2ee === 'locked' && !sync.e2eeBlocked && (
        <Button size="sm" className="account-unlock" onClick={() => openDialog('encryption.unlock')}>
          Unlock…
        </Button>
      )}
    </>
  )
}

export const accountRows: RowTable = {
  'account.profile': { Control: ProfileValue, Detail: AccountTrouble },
  'account.signIn': { Control: SignInAction, Detail: AccountTrouble },
  'account.changePassword': { Control: ChangePasswordAction },
  'account.invite': { Control: () => <InviteSharePanel showTitle={false} />, layout: 'stacked' },
  'account.signOut': { Control: SignOutAction },
  'account.deleteAccount': { Control: DeleteAccountAction, Detail: DeleteAccountDetail },
}
