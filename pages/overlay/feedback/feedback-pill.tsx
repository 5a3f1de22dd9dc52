import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { isOnboarding, isSidebar, useAppStore } from '../../store/app-store.ts'
import { classNames } from '../../ui/class-names.ts'
import { Dialog } from '../../ui/dialog.tsx'
import { FeedbackForm } from '../../ui/feedback-form.tsx'
import { ChatIcon } from '../../ui/icons.tsx'
import { useSyncState } from '../../ui/sync-state.ts'
import './feedback-pill.css'

const LABEL = 'Send feedback'
/** How long the thanks can be read. */
const THANKS_MS = 1800
/** Without a mouse the first tap only shows what the button is for. */
const PEEK_MS = 3200

const HOVERS = '(hover: hover) and (pointer: fine)'

function followPointer(listener: () => void) {
  const query = matchMedia(HOVERS)
  query.addEventListener('change', listener)
  return () => query.removeEventListener('change', listener)
}

/** Whether the user can point at something without pressing it. */
const useHovers = () => useSyncExternalStore(followPointer, () => matchMedia(HOVERS).matches)

export const isFeedbackCaptureAvailable = (facts: { signedIn: boolean; onboardingActive: boolean }) =>
  facts.signedIn && !facts.onboardingActive

function Pill() {
  const [isOpen, setOpen] = useState(false)
  const [isPeeking, setPeeking] = useState(false)
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  const hovers = useHovers()
  const isRaised = useAppStore(isSidebar)

  useEffect(() => () => clearTimeout(closing.current), [])
  useEffect(() => {
    if (!isPeeking) return
    const timer = setTimeout(() => setPeeking(false), PEEK_MS)
    return () => clearTimeout(timer)
  }, [isPeeking])

  function toggle(open: boolean) {
    clearTimeout(closing.current)
    setPeeking(false)
    setOpen(open)
  }

  return (
    <>
      <button
        type="button"
        className={classNames(
          'feedback-pill',
          isRaised && 'feedback-pill-raised',
          (isPeeking || isOpen) && 'feedback-pill-wide',
        )}
        aria-label={isOpen ? 'Close feedback' : LABEL}
        aria-expanded={isOpen || (!hovers && isPeeking)}
        onPointerLeave={() => setPeeking(false)}
        onClick={() => (hovers || isPeeking || isOpen ? toggle(!isOpen) : setPeeking(true))}
      >
        <ChatIcon size={16} />
        <span>{LABEL}</span>
      </button>
      <Dialog
        open={isOpen}
        onClose={() => toggle(false)}
        title={LABEL}
        closeButton="Close feedback form"
        className="feedback-panel"
      >
        <FeedbackForm compact onSuccess={() => (closing.current = setTimeout(() => setOpen(false), THANKS_MS))} />
      </Dialog>
    </>
  )
}

/** A word to us from the shelf, for who has an account. */
export function FeedbackPill() {
  const signedIn = Boolean(useSyncState()?.userId)
  const onboardingActive = useAppStore(isOnboarding)
  const isVisible = useAppStore((state) => state.isOverlayVisible)
  return isVisible && isFeedbackCaptureAvailable({ signedIn, onboardingActive }) ? <Pill /> : null
}
