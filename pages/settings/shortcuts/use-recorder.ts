import { useCallback, useEffect, useRef, useState } from 'react'
import { core, errorText } from '../../bridge/vellumate.ts'
import { isSuperKey, type KeyPress } from './pressed-keys.ts'

/** How long the window may be without the keyboard: the system takes it away for a moment while it reads a shortcut. */
const AWAY_MS = 800

/** What a key press came to: recording goes on with a hint, or ends with an attempt to take the keys. */
export type Verdict = { hint: string } | { error: string } | { attempt: () => Promise<string | null> }

/** One recorder at a time: starting the next one ends the one before. */
let endCurrent: (() => void) | null = null

/**
 * Records one combination of keys. The program's own global shortcuts rest meanwhile, so that all keys reach this
 * window, and work again on every way out: taken, refused, given up, or the recorder gone. The core wakes them when the
 * window closes, and a reloaded page when it starts.
 */
export function useRecorder(judge: (press: KeyPress) => Verdict) {
  const [isRecording, setRecording] = useState(false)
  const [hint, setHint] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const isResting = useRef(false)
  const latestJudge = useRef(judge)
  useEffect(() => {
    latestJudge.current = judge
  })

  const wakeShortcuts = useCallback(async () => {
    if (!isResting.current) return
    isResting.current = false
    await core().shortcuts.resume()
  }, [])

  const stop = useCallback(() => {
    setRecording(false)
    void wakeShortcuts()
  }, [wakeShortcuts])

  async function start() {
    endCurrent?.()
    endCurrent = stop
    setError(null)
    setHint(null)
    isResting.current = true
    try {
      await core().shortcuts.pause()
      // Unless it has been ended meanwhile.
      setRecording(isResting.current)
    } catch (reason) {
      setError(errorText(reason, 'Your shortcuts could not be paused. Try again.'))
      stop()
    }
  }

  useEffect(() => {
    if (!isRecording) return
    // Linux reports this key on its own only, not as held with the next one.
    let isSuperHeld = false

    async function take(press: KeyPress) {
      const verdict = latestJudge.current(press)
      setHint('hint' in verdict ? verdict.hint : null)
      if ('hint' in verdict) return
      setRecording(false)
      try {
        setError('error' in verdict ? verdict.error : await verdict.attempt())
      } catch (reason) {
        setError(errorText(reason, 'That shortcut could not be tried. Try again.'))
      } finally {
        void wakeShortcuts()
      }
    }

    function onKeyDown(press: KeyboardEvent) {
      press.preventDefault()
      press.stopImmediatePropagation()
      isSuperHeld ||= isSuperKey(press)
      if (press.key === 'Escape') return stop()
      if (press.repeat) return
      const { key, code, ctrlKey, altKey, shiftKey } = press
      void take({ key, code, ctrlKey, altKey, shiftKey, metaKey: press.metaKey || isSuperHeld })
    }
    const onKeyUp = (press: KeyboardEvent) => {
      if (isSuperKey(press)) isSuperHeld = false
    }

    let away: ReturnType<typeof setTimeout> | undefined
    const onBlur = () => {
      isSuperHeld = false
      away = setTimeout(() => {
        if (!document.hasFocus()) stop()
      }, AWAY_MS)
    }
    window.addEventListener('keydown', onKeyDown, true)
    window.addEventListener('keyup', onKeyUp, true)
    window.addEventListener('blur', onBlur)
    return () => {
      clearTimeout(away)
      window.removeEventListener('keydown', onKeyDown, true)
      window.removeEventListener('keyup', onKeyUp, true)
      window.removeEventListener('blur', onBlur)
    }
  }, [isRecording, stop, wakeShortcuts])

  useEffect(
    () => () => {
      if (endCurrent === stop) endCurrent = null
      void wakeShortcuts()
    },
    [stop, wakeShortcuts],
  )

  return { isRecording, hint, error, start, stop }
}
