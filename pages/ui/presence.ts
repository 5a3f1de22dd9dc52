import { useEffect, useState } from 'react'

/** Keeps something on screen a moment longer, so that it can leave: `shown` is what to draw, null once it is gone. */
export function useLingering<Shown>(value: Shown | null, leaveMs = 150): { shown: Shown | null; leaving: boolean } {
  const [last, setLast] = useState(value)
  if (value !== null && value !== last) setLast(value)
  useEffect(() => {
    if (value !== null) return
    const timer = setTimeout(() => setLast(null), leaveMs)
    return () => clearTimeout(timer)
  }, [value, leaveMs])
  return { shown: value ?? last, leaving: value === null && last !== null }
}
