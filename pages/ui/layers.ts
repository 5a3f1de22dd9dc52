import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'
import { isTabPress, PRESS } from './focus-origin.ts'

interface Layer {
  holds: (target: Node) => boolean
  /** Given for a layer that Tab does not leave. */
  focusTrap?: HTMLElement
  close: () => void
}

/** Everything that floats above a window's screen and wants its keys, the top one last. */
const layers: Layer[] = []

/** Whether a dialog, panel or menu is open: the shelf's keys then stand aside. */
export const isLayerOpen = () => layers.length > 0

export const FOCUSABLE = 'a[href], button:not(:disabled), input:not(:disabled), textarea:not(:disabled), [tabindex="0"]'

/** Lets Tab go round inside an element; other keys are left alone. */
export function keepFocusInside(root: HTMLElement, event: KeyboardEvent) {
  if (!isTabPress(event)) return
  const stops = [...root.querySelectorAll<HTMLElement>(FOCUSABLE)]
  const [first, last] = [stops[0], stops.at(-1)]
  const focused = document.activeElement
  const isInside = root !== focused && root.contains(focused)
  if (isInside && focused !== (event.shiftKey ? first : last)) return
  event.preventDefault()
  ;(event.shiftKey ? last : first)?.focus()
}

function onKeyDown(event: KeyboardEvent) {
  const trap = layers.at(-1)?.focusTrap
  if (trap) keepFocusInside(trap, event)
  if (event.key !== 'Escape' || event.isComposing) return
  event.preventDefault()
  event.stopImmediatePropagation()
  layers.at(-1)?.close()
}

let closingPress: MouseEvent | undefined

/** Whether this press closed a menu, panel or dialog that lay above what it met. */
export const hasClosedLayer = (press: MouseEvent) => press === closingPress

function onPress(event: MouseEvent) {
  const top = layers.at(-1)
  if (!top || !(event.target instanceof Node) || top.holds(event.target)) return
  closingPress = event
  top.close()
}

function open(layer: Layer) {
  if (layers.length === 0) {
    window.addEventListener('keydown', onKeyDown, true)
    window.addEventListener(PRESS, onPress, true)
  }
  layers.push(layer)
}

function close(layer: Layer) {
  layers.splice(layers.indexOf(layer), 1)
  if (layers.length > 0) return
  window.removeEventListener('keydown', onKeyDown, true)
  window.removeEventListener(PRESS, onPress, true)
}

interface LayerOptions {
  open: boolean
  onClose: () => void
  /** The floating element; a press outside it closes the layer. */
  root: RefObject<HTMLElement | null>
  /** What else may be pressed without closing it: the button that opened it, which closes it itself. */
  opener?: RefObject<HTMLElement | null>
  /** Keeps Tab inside, as a dialog does. */
  trapsFocus?: boolean
}

/**
 * Puts an open dialog, panel or menu on top: Escape and a press outside close it and only it,
 * and the focus goes back to where it was.
 */
export function useLayer({ open: isOpen, onClose, root, opener, trapsFocus }: LayerOptions) {
  const latestClose = useRef(onClose)
  useEffect(() => {
    latestClose.current = onClose
  })

  // Before what opens takes the focus, so that it can be given back.
  useLayoutEffect(() => {
    if (!isOpen) return
    const before = document.activeElement
    const element = root.current
    const layer: Layer = {
      focusTrap: trapsFocus && element ? element : undefined,
      holds: (target) => [root, opener].some((element) => element?.current?.contains(target)),
      close: () => latestClose.current(),
    }
    open(layer)
    return () => {
      close(layer)
      const focused = document.activeElement
      const focusIsLost = !focused || focused === document.body || element?.contains(focused)
      if (!focusIsLost) return
      const isThere = before instanceof HTMLElement && before !== document.body && before.isConnected
      // The screen below may have changed meanwhile: then to what it wants to have the focus.
      const next = isThere ? before : document.querySelector<HTMLElement>('[data-autofocus]')
      next?.focus({ preventScroll: true })
    }
  }, [isOpen, root, opener, trapsFocus])
}
