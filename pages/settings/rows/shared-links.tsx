import { formatFileBytes } from '../../../packages/shared/file-display.ts'
import { useCallback, useEffect, useState } from 'react'
import { formatShareLinkExpiry } from '../../../packages/shared/share-links.ts'
import type { ShareLink } from '../../../packages/shared/sync-records.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { LinkIcon, RefreshIcon, TrashIcon } from '../../ui/icons.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import { schemaConfirm } from '../dialogs/setting-questions.ts'
import type { RowControlProps } from '../model/row-renderer.ts'
import { counted } from '../model/row-texts.ts'
import { useNav } from '../model/settings-navigation.ts'
import './shared-links.css'

const KIND_LABEL = { text: 'Text', link: 'Link', image: 'Image', video: 'Video', file: 'File' } as const

export function linkState({ takenDown, revoked, expiresAt }: ShareLink, now = Date.now()): string {
  if (takenDown) return 'hidden after reports'
  if (revoked) return 'revoked'
  return expiresAt <= now ? 'expired' : formatShareLinkExpiry(expiresAt, now)
}

const isLive = ({ revoked, expiresAt }: ShareLink, now = Date.now()) => !revoked && expiresAt > now

interface LinkList {
  links: ShareLink[]
  active: number
  maxActive: number
}

/** The links that the user has shared, with a way to turn each of them off. */
export function SharedLinksControl({ row }: RowControlProps) {
  const { openDialog } = useNav()
  const confirm = useConfirm()
  const [list, setList] = useState<LinkList | null>(null)
  const [isSignedOut, setSignedOut] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [revoking, setRevoking] = useState<string | null>(null)

  const load = useCallback(
    () =>
      core()
        .shareLinks.list()
        .catch((reason: unknown) => ({ ok: false as const, reason: 'error', error: errorText(reason, 'Try again.') }))
        .then((answer) => {
          const isOut = !answer.ok && answer.reason === 'signin'
          // Links that cannot be listed now are as open as before.
          setList((known) => (answer.ok ? answer : isOut ? null : known))
          setSignedOut(isOut)
          setError(answer.ok || answer.reason === 'signin' ? null : answer.error)
        }),
    [],
  )
  useEffect(() => void load(), [load])

  async function revoke(link: ShareLink) {
    if (!(await confirm(schemaConfirm(row.item.id)))) return
    setRevoking(link.id)
    const answer = await core()
      .shareLinks.revoke(link.id)
      .catch((reason: unknown) => ({ ok: false as const, error: errorText(reason, 'Try again.') }))
    setRevoking(null)
    if (!answer.ok) return setError(answer.error)
    setList(
      (now) =>
        now && {
          ...now,
          links: now.links.map((one) => (one.id === link.id ? { ...one, revoked: true } : one)),
          active: Math.max(0, now.active - 1),
        },
    )
  }

  return (
    <div className="row-editor">
      <div className="shared-links-head">
        <p className="source-hint">
          Right-click a clip and choose <strong>Copy share link</strong> to share it. Only people with the link can open
          it.{list && list.maxActive > 0 && ` ${list.active} of ${list.maxActive} active.`}
        </p>
        <Button size="sm" variant="ghost" icon={RefreshIcon} onClick={() => void load()}>
          Refresh
        </Button>
      </div>
      {error && (
        <p className="text-danger" role="alert">
          {error}
        </p>
      )}
      {isSignedOut && (
        <p className="source-hint">
          Sign in to create and manage share links.{' '}
          <button type="button" className="text-link" onClick={() => openDialog('account.signIn')}>
            Sign in
          </button>
        </p>
      )}
      {!list && !isSignedOut && !error && <p className="source-hint">Loading…</p>}
      {list?.links.length === 0 && <p className="source-hint">No shared links yet.</p>}
      {list && list.links.length > 0 && (
        <ul className="shared-links" aria-label="Shared links">
          {list.links.map((link) => {
            const kind = KIND_LABEL[link.kind]
            const created = new Date(link.createdAt).toLocaleDateString()
            return (
              <li key={link.id}>
                <LinkIcon size={15} />
                <div>
                  <strong>
                    {kind} · {formatFileBytes(link.size)}
                  </strong>
                  <span>
                    shared {created} · {counted(link.views, 'view')} · {linkState(link)}
                  </span>
                </div>
                {isLive(link) && (
                  <Button
                    size="sm"
                    variant="ghost"
                    className="text-danger"
                    icon={TrashIcon}
                    aria-label={`Revoke ${kind} link shared ${created}`}
                    disabled={revoking !== null}
                    onClick={() => void revoke(link)}
                  >
                    Revoke
                  </Button>
                )}
              </li>
            )
          })}
        </ul>
      )}
    </div>
  )
}
