import { useEffect, type RefObject } from 'react'
import { isTabPress } from '../ui/focus-origin.ts'
import { FOCUSABLE } from '../ui/layers.ts'

const DIALOG = '[role="dialog"], [role="alertdialog"]'

/**
 * Keeps the place of the keyboard. A control may go while it has the focus, as after signing in, and then Tab leads
 * nowhere: what follows it takes the focus, or the pane's first control. After a field that Enter leaves, WebKit's Tab
 * would begin at the top.
 */
export function useKeptFocus(pane: RefObject<HTMLElement | null>) {
  useEffect(() => {
    let last: HTMLElement | null = null
    const isLost = () => last !== null && document.activeElement === document.body
    const follow = ({ target }: FocusEvent) => {
      if (target instanceof HTMLElement && !target.closest(DIALOG)) last = target
    }
    const goOn = (event: KeyboardEvent) => {
      if (isTabPress(event) && isLost()) last?.focus()
    }
    const keep = new MutationObserver((changes) => {
      if (!isLost()) return
      const removed = changes.flatMap(({ removedNodes }) => [...removedNodes])
      if (last?.isConnected) {
        // A field that asked a question when it was left.
        if (removed.some((node) => node instanceof Element && node.querySelector(DIALOG))) last.focus()
        return
      }
      const gone = changes.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(last)))
      const places = [gone?.nextSibling, gone?.target].filter((place) => pane.current?.contains(place ?? null))
      for (const place of [...places, pane.current]) {
        const control = place instanceof Element && place.querySelector<HTMLElement>(FOCUSABLE)
        if (control) return control.focus()
      }
    })
    keep.observe(document.body, { childList: true, subtree: true })
    window.addEventListener('focusin', follow)
    window.addEventListener('keydown', goOn)
    return () => {
      keep.disconnect()
      window.removeEventListener('focusin', follow)
      window.removeEventListener('keydown', goOn)
    }
  }, [pane])
}
