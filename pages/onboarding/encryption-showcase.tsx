import { useEffect, useState } from 'react'
import {
  ENCRYPTION_DEMO_DURATION_MS,
  ENCRYPTION_DEMO_HEADLINE,
  ENCRYPTION_DEMO_SUBHEAD,
  scrambleProgress,
} from '../../packages/shared/encryption-demo.ts'
import { core } from '../bridge/vellumate.ts'
import { LockIcon, ShieldCheckIcon } from '../ui/icons.tsx'
import { renderScrambleFrame } from './scramble.ts'
import './encryption-scenes.css'

const HEADLINE_DELAY_MS = 280

const isCalm = () => matchMedia('(prefers-reduced-motion: reduce)').matches

/** A text turning into its encrypted form, once each time it is shown. */
export function EncryptionShowcase({ plaintext }: { plaintext: string }) {
  const [progress, setProgress] = useState(() => (isCalm() ? 1 : 0))
  const [hasHeadline, setHeadline] = useState(isCalm)
  const isDone = progress >= 1

  useEffect(() => {
    if (isCalm()) return
    const start = performance.now()
    let frame = 0
    const draw = () => {
      const now = scrambleProgress(performance.now() - start, ENCRYPTION_DEMO_DURATION_MS)
      setProgress(now)
      if (now < 1) frame = requestAnimationFrame(draw)
    }
    draw()
    return () => cancelAnimationFrame(frame)
  }, [])

  useEffect(() => {
    if (!isDone) return
    const timer = setTimeout(() => setHeadline(true), HEADLINE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [isDone])

  return (
    <div className="encryption-showcase">
      <p className="encryption-label">
        {isDone ? <LockIcon size={14} /> : <ShieldCheckIcon size={14} />}
        {isDone ? 'Encrypted on your device' : 'Plaintext (only on your device)'}
      </p>
      <code>{renderScrambleFrame(plaintext, progress)}</code>
      {core().app.hasAccounts && (
        <div className="encryption-headline" data-shown={hasHeadline || undefined}>
          <strong>{ENCRYPTION_DEMO_HEADLINE}</strong>
          <p>{ENCRYPTION_DEMO_SUBHEAD}</p>
        </div>
      )}
    </div>
  )
}
