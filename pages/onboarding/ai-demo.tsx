import { useEffect, useState } from 'react'
import type { ClipboardListItem } from '../../packages/shared/clip.ts'
import { isRecoveryCodeClip } from '../../packages/shared/recovery-clip.ts'
import { core } from '../bridge/vellumate.ts'
import { Button } from '../ui/button.tsx'
import { SparklesIcon } from '../ui/icons.tsx'
import { DemoFrame, PulsingDot } from './demo-parts.tsx'
import { focusContinue } from './wizard-footer.tsx'

type DemoAction = 'summarize' | 'rewrite' | 'extract'

/** The action that helps against what bothers the user most; it sums up where none is named here. */
const PAIN_DEMO_ACTION: Partial<Record<string, DemoAction>> = {
  re_copy_duplicates: 'rewrite',
  secrets_worry: 'extract',
  formatting_breaks: 'rewrite',
}

/** With a sample result to show where the real one cannot be had: no error may appear here. */
const DEMOS: Record<DemoAction, { label: string; fallback: string }> = {
  summarize: {
    label: 'Summarize',
    fallback:
      'Vellumate keeps every copy, so nothing is ever lost. This is the kind of key-points summary it produces on any clip — articles, emails, code, or notes.',
  },
  rewrite: {
    label: 'Rewrite',
    fallback:
      'Here’s a cleaned, polished version of your clip — formatting stripped, tightened, and ready to paste anywhere. That’s the Rewrite action.',
  },
  extract: {
    label: 'Extract',
    fallback:
      'Extracted: emails, phone numbers, URLs, and addresses pulled out of your clip automatically — ready to copy individually.',
  },
}

const SHOWN_LENGTH = 120

interface AiDemoProps {
  /** The clip that the user has just copied, if any. */
  landed: ClipboardListItem | null
  pain: string | null
}

/** One AI action on a clip of the user's own. */
export function AiDemo({ landed, pain }: AiDemoProps) {
  const [newest, setNewest] = useState<ClipboardListItem | null>(null)
  const [isRunning, setRunning] = useState(false)
  const [result, setResult] = useState<{ text: string; isSample: boolean } | null>(null)
  const clip = landed ?? newest
  const action = (pain && PAIN_DEMO_ACTION[pain]) || 'summarize'
  const { label, fallback } = DEMOS[action]
  const hasClip = clip !== null

  useEffect(() => {
    if (hasClip) return
    core()
      .clipboard.search({ query: '' }, 1, 0)
      .then(
        ([first]) => setNewest(first && !isRecoveryCodeClip(first.metadata) ? first : null),
        () => {},
      )
  }, [hasClip])

  async function run() {
    focusContinue()
    const sample = { text: fallback, isSample: true }
    if (!clip) return setResult(sample)
    setRunning(true)
    const answer = await core()
      .ai.action(action, clip.id)
      .catch(() => null)
    setResult(answer?.ok && answer.text ? { text: answer.text, isSample: false } : sample)
  }

  return (
    <DemoFrame
      icon={SparklesIcon}
      title="Now let’s do something with it"
      lead={`${landed ? 'You just copied. ' : ''}Watch Vellumate’s AI act on it — no setup needed.`}
    >
      <div className="demo-card demo-clip">
        <span>Your clip</span>
        <p>{clip ? (clip.title || clip.content).slice(0, SHOWN_LENGTH) : 'your clip'}</p>
      </div>
      {result === null && (
        <div className="demo-status" role="status">
          {isRunning ? (
            <>
              <PulsingDot />
              Running on your clip…
            </>
          ) : (
            <Button data-autofocus icon={SparklesIcon} onClick={() => void run()}>
              {`${label} this clip`}
            </Button>
          )}
        </div>
      )}
      {result !== null && (
        <div className="demo-card demo-result" role="status">
          <span>
            <SparklesIcon size={13} />
            {`${label} · ${result.isSample ? 'sample, not from your clip' : 'result'}`}
          </span>
          <p>{result.text}</p>
        </div>
      )}
    </DemoFrame>
  )
}
