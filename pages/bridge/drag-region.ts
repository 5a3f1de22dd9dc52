const CONTROL =
  'button, input, textarea, select, a, label, [role="button"], [role="tab"], [role="option"], [contenteditable]'

/**
 * Whether a press on this part of the page takes hold of the window. Screens mark such parts with `data-drag-region`,
 * parts inside them that do something else with `data-drag-region="off"`; controls never move the window.
 */
export function movesWindow(target: EventTarget | null): boolean {
  if (!(target instanceof Element) || target.closest(CONTROL)) return false
  return target.closest<HTMLElement>('[data-drag-region]')?.dataset.dragRegion === ''
}
