import { useEffect, useState } from 'react'

/** Whether something has gone on for a while: what is over sooner needs no sign of waiting. */
export function useOutlasting(isOn: boolean, ms: number): boolean {
  const [hasLasted, setHasLasted] = useState(false)
  useEffect(() => {
    if (!isOn) return
    const timer = setTimeout(() => setHasLasted(true), ms)
    return () => {
      clearTimeout(timer)
      setHasLasted(false)
    }
  }, [isOn, ms])
  return isOn && hasLasted
}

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
