import { useEffect, useState } from 'react'
import type { ClipboardListItem } from '../../packages/shared/clip.ts'
import { ENCRYPTION_DEMO_SAMPLE } from '../../packages/shared/encryption-demo.ts'
import { core } from '../bridge/vellumate.ts'
import { Button } from '../ui/button.tsx'
import { CheckIcon, CopyIcon, SnippetIcon } from '../ui/icons.tsx'
import { PASTE_LABEL } from '../ui/shortcut-labels.ts'
import { DemoFrame, KeyBadge, PulsingDot } from './demo-parts.tsx'
import { EncryptionShowcase } from './encryption-showcase.tsx'
import { focusContinue } from './wizard-footer.tsx'

const SAMPLE = `${ENCRYPTION_DEMO_SAMPLE} 🎉`
/** A copy that is not kept must not leave the user waiting. */
const LANDS_WITHIN_MS = 4000

interface CopyDemoProps {
  /** The user has copied something here, maybe on an earlier visit. */
  hasCopied: boolean
  onCopied: () => void
  onLanded: (clip: ClipboardListItem) => void
}

/** Lets the user copy something and see that it arrives. */
export function CopyDemo({ hasCopied, onCopied, onLanded }: CopyDemoProps) {
  const [isCopied, setCopied] = useState(false)
  const [hasLanded, setLanded] = useState(false)

  useEffect(
    () =>
      core().clipboard.onNew((clip) => {
        // The user may as well have copied something of their own.
        if (!hasCopied) {
          setCopied(true)
          onCopied()
        }
        setLanded(true)
        onLanded(clip)
      }),
    [hasCopied, onCopied, onLanded],
  )
  useEffect(() => {
    if (!hasCopied) return
    const timer = setTimeout(() => setLanded(true), LANDS_WITHIN_MS)
    return () => clearTimeout(timer)
  }, [hasCopied])

  function copySample() {
    void navigator.clipboard?.writeText(SAMPLE).catch(() => {})
    setCopied(true)
    onCopied()
    focusContinue()
  }

  return (
    <DemoFrame
      icon={SnippetIcon}
      title="Copy anything right now"
      lead="Copy something — or tap below — and watch Vellumate catch it."
    >
      <div className="demo-status" role="status">
        {!isCopied ? (
          <Button data-autofocus icon={CopyIcon} onClick={copySample}>
            Copy a sample
          </Button>
        ) : hasLanded ? (
          <>
            <CheckIcon size={18} />
            It landed in your shelf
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
          <p className="step-lead">
            Press <KeyBadge>{PASTE_LABEL}</KeyBadge> to paste it anywhere.
          </p>
        </>
      )}
    </DemoFrame>
  )
}
