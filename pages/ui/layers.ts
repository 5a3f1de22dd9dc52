import { useEffect, useRef, type RefObject } from 'react'

interface Layer {
  holds: (target: Node) => boolean
  close: () => void
}

/** Everything that floats above a window's screen and wants its keys, the top one last. */
const layers: Layer[] = []

/** Whether a dialog, panel or menu is open: the shelf's keys then stand aside. */
export const isLayerOpen = () => layers.length > 0

function onKeyDown(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.isComposing) return
  event.preventDefault()
  event.stopImmediatePropagation()
  layers.at(-1)?.close()
}

function onPointerDown(event: PointerEvent) {
  const top = layers.at(-1)
  if (top && event.target instanceof Node && !top.holds(event.target)) top.close()
}

function open(layer: Layer) {
  if (layers.length === 0) {
    window.addEventListener('keydown', onKeyDown, true)
    window.addEventListener('pointerdown', onPointerDown, true)
  }
  layers.push(layer)
}

function close(layer: Layer) {
  layers.splice(layers.indexOf(layer), 1)
  if (layers.length > 0) return
  window.removeEventListener('keydown', onKeyDown, true)
  window.removeEventListener('pointerdown', onPointerDown, true)
}

interface LayerOptions {
  open: boolean
  onClose: () => void
  /** The floating element; a press outside it closes the layer. */
  root: RefObject<HTMLElement | null>
  /** What else may be pressed without closing it: the button that opened it, which closes it itself. */
  opener?: RefObject<HTMLElement | null>
}

/**
 * Puts an open dialog, panel or menu on top: Escape and a press outside close it and only it,
 * and the focus goes back to where it was.
 */
export function useLayer({ open: isOpen, onClose, root, opener }: LayerOptions) {
  const latestClose = useRef(onClose)
  useEffect(() => {
    latestClose.current = onClose
  })

  useEffect(() => {
    if (!isOpen) return
    const before = document.activeElement
    const layer: Layer = {
      holds: (target) => [root, opener].some((element) => element?.current?.contains(target)),
      close: () => latestClose.current(),
    }
    open(layer)
    return () => {
      close(layer)
      const focused = document.activeElement
      const focusIsLost = !focused || focused === document.body || root.current?.contains(focused)
      if (focusIsLost && before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
    }
  }, [isOpen, root, opener])
}
