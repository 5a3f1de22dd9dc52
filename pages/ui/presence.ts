import { useEffect, useState } from 'react'

/** Keeps something drawn while it leaves: `present` says whether to draw it, `leaving` that it is on its way out. */
export function usePresence(shown: boolean, leaveMs = 150): { present: boolean; leaving: boolean } {
  const [lingers, setLingers] = useState(shown)
  useEffect(() => {
    if (shown) {
      setLingers(true)
      return
    }
    const timer = setTimeout(() => setLingers(false), leaveMs)
    return () => clearTimeout(timer)
  }, [shown, leaveMs])
  return { present: shown || lingers, leaving: !shown && lingers }
}
