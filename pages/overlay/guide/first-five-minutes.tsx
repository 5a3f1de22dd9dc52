import { useState } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { isSidebar, useAppStore } from '../../store/app-store.ts'
import { Button } from '../../ui/button.tsx'
import { Dialog } from '../../ui/dialog.tsx'
import { ArrowRightIcon, CheckIcon, SparklesIcon } from '../../ui/icons.tsx'
import { useLaunchConfig } from '../../ui/launch-config.ts'
import { useLingering } from '../../ui/presence.ts'
import { QrCode } from '../../ui/qr-code.tsx'
import { useSyncState } from '../../ui/sync-state.ts'
import { postSubscribeSteps, type PostSubscribeStep } from './guide-steps.tsx'
import { PairingCode } from './pairing-code.tsx'
import './first-five-minutes.css'

const FADE_MS = 200

const Tip = () => (
  <p className="guide-tip">
    Tip: tap the <SparklesIcon size={13} /> in the search bar for AI, and describe what you’re after — “red hair” finds
    photos, “the address Robin sent” finds text. Pin your most-used clips so they never scroll away.
  </p>
)

function Visual({ step, isNarrow }: { step: PostSubscribeStep; isNarrow: boolean }) {
  if (step.id === 'pair') return <PairingCode key={String(isNarrow)} size={isNarrow ? 200 : 160} />
  if (step.code) return <QrCode text={step.code} size={isNarrow ? 180 : 150} label="QR code" />
  return (
    <span className="guide-icon">
      <step.icon size={20} />
    </span>
  )
}

/** Remembers that the guide was seen, so that it never comes back on this device. */
async function markShown() {
  const { settings, setSettings } = useAppStore.getState()
  if (settings?.postSubscribeGuideShown !== false) return
  try {
    setSettings(await core().settings.update({ postSubscribeGuideShown: true }))
  } catch (error) {
    console.warn('[guide] will be shown once more', error)
  }
}

function Guide({ isDue }: { isDue: boolean }) {
  const { config, ready } = useLaunchConfig()
  const isNarrow = useAppStore(isSidebar)
  const [index, setIndex] = useState(0)
  const [isClosed, setClosed] = useState(false)
  const isOpen = ready && isDue && !isClosed

  const steps = postSubscribeSteps(config.mobileWaitlistMode)
  const step = steps[Math.min(index, steps.length - 1)]!
  const isLast = index >= steps.length - 1
  const { shown, leaving } = useLingering(isOpen || null, FADE_MS)
  if (!shown) return null

  function close() {
    setClosed(true)
    void markShown()
  }
  return (
    <Dialog
      open={isOpen}
      leaving={leaving}
      className="guide"
      title={step.title}
      visual={<Visual key={step.id} step={step} isNarrow={isNarrow} />}
      actions={
        <>
          {index > 0 && (
            <Button size="sm" variant="ghost" className="guide-back" onClick={() => setIndex(index - 1)}>
              Back
            </Button>
          )}
          {!isLast && (
            <Button size="sm" variant="ghost" onClick={close}>
              Skip
            </Button>
          )}
          <Button key={step.id} size="sm" autoFocus onClick={() => (isLast ? close() : setIndex(index + 1))}>
            {step.nextLabel}
            <ArrowRightIcon size={14} />
          </Button>
        </>
      }
    >
      <p>{step.lead}</p>
      {step.link && (
        <button
          type="button"
          className="text-link guide-link"
          onClick={() => void core().shell.openExternal(step.link!.url)}
        >
          {step.link.label}
        </button>
      )}
      {isLast && (
        <>
          <p className="guide-done">
            <CheckIcon size={16} />
            You’re all set.
          </p>
          <Tip />
        </>
      )}
    </Dialog>
  )
}

/** Takes a user who has signed in from this computer to their other devices, once. */
export function FirstFiveMinutes() {
  const sync = useSyncState()
  // A new recovery code is to be written down first, and a device without the account's key to get it.
  const isReady = Boolean(sync?.userId) && !sync?.e2eeRecoveryCode && sync?.e2ee !== 'locked'
  // The first sign-in is noted a moment after the account is there, and brings its own questions before this.
  const isDue = useAppStore(({ settings }) =>
    Boolean(isReady && settings?.hasSignedIn && settings.hasOnboarded && !settings.postSubscribeGuideShown),
  )
  const { shown } = useLingering(isDue || null, FADE_MS)
  return shown && <Guide isDue={isDue} />
}
