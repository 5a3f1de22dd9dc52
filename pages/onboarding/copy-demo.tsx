import { useEffect, useState } from 'react'
import { ENCRYPTION_DEMO_SAMPLE } from '../../packages/shared/encryption-demo.ts'
import { Button } from '../ui/button.tsx'
import { CheckIcon, CopyIcon, SnippetIcon } from '../ui/icons.tsx'
import { PASTE_LABEL } from '../ui/shortcut-labels.ts'
import { followDemoCopies, useDemoCopy } from './demo-copy.ts'
import { DemoFrame, KeyBadge, PulsingDot } from './demo-parts.tsx'
import { EncryptionShowcase } from './encryption-showcase.tsx'
import { focusContinue } from './wizard-footer.tsx'

const SAMPLE = `${ENCRYPTION_DEMO_SAMPLE} 🎉`
/** A copy that is not kept must not leave the user waiting. */
const LANDS_WITHIN_MS = 4000

/** Lets the user copy something and see that it arrives. */
export function CopyDemo() {
  const { hasCopied, clip } = useDemoCopy()
  const [hasWaited, setWaited] = useState(false)
  const hasLanded = clip !== null || hasWaited

  useEffect(followDemoCopies, [])
  useEffect(() => {
    if (!hasCopied) return
    const timer = setTimeout(() => setWaited(true), LANDS_WITHIN_MS)
    return () => clearTimeout(timer)
  }, [hasCopied])

  function copySample() {
    void navigator.clipboard?.writeText(SAMPLE).catch(() => {})
    useDemoCopy.setState({ hasCopied: true })
    focusContinue()
  }

  return (
    <DemoFrame
      icon={SnippetIcon}
      title="Copy anything right now"
      lead="Copy something — or tap below — and watch Vellumate catch it."
    >
      <div className="demo-status" role="status">
        {!hasCopied ? (
          <Button data-autofocus icon={CopyIcon} onClick={copySample}>
            Copy a sample
          </Button>
        ) : hasLanded ? (
          <>
            <CheckIcon size={18} />
            {clip ? 'It landed in your shelf' : 'Copied'}
          </>
        ) : (
          <>
            <PulsingDot />
            Listening — watch your shelf…
          </>
        )}
      </div>
      {hasLanded && (
        <>
          <EncryptionShowcase plaintext={ENCRYPTION_DEMO_SAMPLE} />
          <p className="step-lead" aria-live="polite">
            Press <KeyBadge>{PASTE_LABEL}</KeyBadge> to paste it anywhere.
          </p>
        </>
      )}
    </DemoFrame>
  )
}
