import type { ClipboardListItem } from '../../../packages/shared/clip.ts'

type Clips = readonly ClipboardListItem[]

const without = (page: Clips, window: Clips) => {
  const held = new Set(window.map((item) => item.id))
  return page.filter((item) => !held.has(item.id))
}

/** Puts an older page behind the loaded clips; what goes beyond `max` is dropped at the front. */
export function appendWindowPage(window: Clips, incoming: Clips, max: number) {
  const all = [...window, ...without(incoming, window)]
  const excess = Math.max(0, all.length - max)
  return { window: all.slice(excess), dropped: all.slice(0, excess) }
}

/** Puts a newer page before the loaded clips; what goes beyond `max` is dropped at the end. */
export function prependWindowPage(window: Clips, incoming: Clips, max: number) {
  const added = without(incoming, window)
  const all = [...added, ...window]
  return { window: all.slice(0, max), added, trimmed: Math.max(0, all.length - max) }
}
