import { useSyncExternalStore } from 'react'
import type { HighlightedCode } from './highlighting.ts'

/** Far more than the cards in view; a scrolled shelf finds its colours again. */
const MAX_KNOWN = 400

const known = new Map<string, HighlightedCode>()
const listeners = new Map<string, Set<() => void>>()
let worker: Worker | undefined

function receive({ data }: MessageEvent<{ code: string; highlighted: HighlightedCode }>) {
  known.set(data.code, data.highlighted)
  if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!)
  for (const listener of listeners.get(data.code) ?? []) listener()
}

/** Detection tries many languages: beside the page, it never costs the shelf a frame. */
function ask(code: string) {
  try {
    if (!worker) {
      worker = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' })
      worker.addEventListener('message', receive)
    }
    worker.postMessage(code)
  } catch (error) {
    console.warn('[cards] code stays without colours', error)
  }
}

function listen(code: string, listener: () => void) {
  const all = listeners.get(code) ?? new Set()
  listeners.set(code, all.add(listener))
  if (code && all.size === 1 && !known.has(code)) ask(code)
  return () => {
    all.delete(listener)
    if (all.size === 0) listeners.delete(code)
  }
}

/** The code in its colours; null until they are known, and for no code. */
export const useHighlightedCode = (code: string): HighlightedCode | null =>
  useSyncExternalStore(
    (listener) => listen(code, listener),
    () => known.get(code) ?? null,
  )
