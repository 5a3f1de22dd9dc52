import { useEffect, useState } from 'react'
import { webSitePage } from '../../packages/shared/app-constants.ts'
import { core } from '../bridge/vellumate.ts'
import { useCopiedSign } from './copied-sign.ts'
import { Button } from './button.tsx'
import { CheckIcon, CopyIcon, ShareIcon } from './icons.tsx'
import { useLaunchConfig } from './launch-config.ts'
import { useSyncState } from './sync-state.ts'
import './invite-share-panel.css'

const SHARE_TEXT = 'I use Vellumate to keep my clipboard across every device. Try it with my link:'

/** The account's own link to the product's site; null while there is none to share. */
function useInviteLink(): string | null {
  const { config } = useLaunchConfig()
  const isAdmin = useSyncState()?.isAdmin ?? false
  const isAllowed = isAdmin || config.affiliatesEnabled
  const [invite, setInvite] = useState<{ code: string; isEnabled: boolean } | null>(null)
  useEffect(() => {
    if (!isAllowed) return
    core()
      .affiliates.getMine()
      .then(
        (answer) => {
          if (answer.ok && answer.profile?.code)
            setInvite({ code: answer.profile.code, isEnabled: answer.enabled !== false })
        },
        () => {}, // Then there is nothing to share.
      )
  }, [isAllowed])
  if (!isAllowed || !invite || (!invite.isEnabled && !isAdmin)) return null
  return webSitePage(`/?ref=${encodeURIComponent(invite.code)}`)
}

/** Lets the user pass on their invite link; nothing where there is none. */
export function InviteSharePanel({ showTitle = true }: { showTitle?: boolean }) {
  const link = useInviteLink()
  const [isCopied, showCopied] = useCopiedSign()
  if (!link) return null

  const copy = () => core().affiliates.copy(link)
  const share = () => copy().then(() => core().affiliates.share(`${SHARE_TEXT} ${link}`))
  return (
    <div className="invite">
      {showTitle && <strong>Invite a friend</strong>}
      <code data-selectable>{link}</code>
      <div>
        <Button
          size="sm"
          variant="secondary"
          icon={isCopied ? CheckIcon : CopyIcon}
          onClick={() => void copy().then(() => showCopied())}
        >
          {isCopied ? 'Copied' : 'Copy link'}
        </Button>
        <Button size="sm" variant="secondary" icon={ShareIcon} onClick={() => void share()}>
          Share
        </Button>
      </div>
    </div>
  )
}
