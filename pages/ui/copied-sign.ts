import { useEffect, useState } from 'react'

const SHOWN_MS = 2000

/** Whether a button says "Copied", which it does for a moment after each copy, and what makes it say so. */
export function useCopiedSign(shownMs = SHOWN_MS): [isCopied: boolean, showCopied: () => void] {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), shownMs)
    return () => clearTimeout(timer)
  }, [isCopied, shownMs])
  return [isCopied, () => setCopied(true)]
}
