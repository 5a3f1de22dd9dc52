import { useEffect, useRef } from 'react'
import { isPreviewableMediaClip } from '../../../packages/shared/clip-media.ts'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { core } from '../../bridge/vellumate.ts'
import { isOnboarding, isSidebar, useAppStore } from '../../store/app-store.ts'
import { isLayerOpen } from '../../ui/layers.ts'
import { requestAskAi } from '../ai/ask-ai.ts'
import { isCaptureGhost } from '../../store/capture-placeholder.ts'
import {
  copyClip,
  copyTogether,
  endSearch,
  pasteClip,
  showAsUsed,
  showUse,
  writeTogether,
} from '../clips/clip-commands.ts'
import { copyFeedback } from '../clips/copy-feedback.ts'
import { hasMarkedText, isHeldDown } from '../../ui/own-keys.ts'
import { followFocusOrigin, isFocusByPointer } from '../../ui/focus-origin.ts'
import { waitForLoadedQuery, waitForShelf } from '../clips/loaded-query.ts'
import { deleteWithUndo, undoDelete } from '../clips/pending-delete.ts'
import { keepOutKeyMenus, openMenuByKey } from './card-menu.ts'
import { isAheadOfRepeated, repeatKey } from '../../ui/repeat-key.ts'
import { MOVING_KEYS, shelfActionOf, type ShelfAction } from './shelf-keys.ts'

const store = useAppStore

const selectedClip = () => {
  const { items, selectedId } = store.getState()
  return items.find((item) => item.id === selectedId)
}

async function copySelected() {
  const { selectedIds, selectedId } = store.getState()
  if (selectedIds.size > 1) await copyTogether([...selectedIds])
  else if (selectedId && !isCaptureGhost(selectedClip())) await copyClip(selectedId)
}

async function copySelectedPlain() {
  const { selectedIds, selectedId } = store.getState()
  if (!selectedId || selectedIds.size > 1) return
  if (await showUse(core().clipboard.copyPlain(selectedId), 'The clip could not be copied'))
    copyFeedback('Copied as plain text')
}

async function pasteSelected() {
  const { selectedId, settings } = store.getState()
  if (!selectedId || isCaptureGhost(selectedClip())) return
  if (settings?.pasteOnEnter !== false) await pasteClip(selectedId)
  else await showUse(core().clipboard.copy(selectedId), 'The clip could not be copied')
}

/** Enter: several clips, a snippet's trigger, the best match of what was typed, or the selected clip. */
async function enter() {
  const { selectedIds, searchQuery, settings } = store.getState()
  const paste = settings?.pasteOnEnter !== false
  if (selectedIds.size > 1) {
    await writeTogether([...selectedIds], paste)
    return
  }
  const typed = searchQuery.trim()
  if (!typed) {
    // Right after a change of tab the selection is still one that nobody sees any more.
    if (await waitForShelf()) await pasteSelected()
    return
  }
  const expanded = await core()
    .snippets.expand(typed, paste)
    .catch(() => ({ ok: false }))
  if (expanded.ok) {
    store.getState().setSearchQuery('')
    return
  }
  if (!(await waitForLoadedQuery(store.getState().searchQuery))) {
    // The shelf still shows other clips: pasting one of them would be worse than asking for a second press.
    store.getState().setToast({ message: 'Still searching — press Enter again in a moment' })
    return
  }
  const { items, selectedId } = store.getState()
  if (!selectedId && items.length === 0 && settings?.aiEnabled) requestAskAi(typed)
  else await pasteSelected()
}

async function enterPlain() {
  if (!(await waitForShelf())) return
  const { selectedIds, selectedId } = store.getState()
  if (selectedIds.size > 1 || !selectedId || isCaptureGhost(selectedClip())) await enter()
  else if (await showUse(core().clipboard.pastePlain(selectedId), 'The clip could not be pasted')) endSearch()
}

function backOut() {
  const { previewOpen, setPreviewOpen, selectedIds, clearSelection } = store.getState()
  if (previewOpen) setPreviewOpen(false)
  else if (selectedIds.size > 0) clearSelection()
  else void core().overlay.hide()
}

async function preview() {
  const { previewOpen, setPreviewOpen, setToast } = store.getState()
  const clip = selectedClip()
  if (previewOpen) setPreviewOpen(false)
  else if (!clip || clip.metadata.sensitive === true || isCaptureGhost(clip)) return
  else if (clip.type !== 'file' || isPreviewableMediaClip(clip)) setPreviewOpen(true)
  else {
    const answer = await core().clipboard.quickLook(clip.id)
    if (!answer.ok && answer.error) setToast({ message: answer.error, durationMs: 4000 })
  }
}

function select(place: number) {
  const { items, setSelectedId } = store.getState()
  const clip = items[Math.max(0, Math.min(place, items.length - 1))]
  if (clip) setSelectedId(clip.id)
}

function move(by: number) {
  const { items, selectedId } = store.getState()
  const place = items.findIndex((item) => item.id === selectedId)
  select(place < 0 ? 0 : place + by)
}

/** Acts on the shelf's clips, which must be in sight. */
function runOnClips(action: ShelfAction) {
  const { selectedId, selectedIds, items, isLoading, updateItem } = store.getState()
  const { duplicate, togglePin, toggleFavorite } = core().clipboard
  const changed = (clip: ClipboardItem | null) => {
    if (clip) updateItem(clip)
  }
  if (isLoading) return
  switch (action.do) {
    case 'preview':
      return void preview()
    case 'move':
      return move(action.by)
    case 'go':
      return select(action.to === 'first' ? 0 : items.length - 1)
    case 'copy':
      return void copySelected()
    case 'copy-plain':
      return void copySelectedPlain()
    case 'delete':
      return deleteWithUndo(selectedIds.size > 0 ? [...selectedIds] : selectedId ? [selectedId] : [])
  }
  if (!selectedId || isCaptureGhost(selectedClip())) return
  if (action.do === 'duplicate') void duplicate(selectedId).then(showAsUsed)
  else if (action.do === 'toggle-pin') void togglePin(selectedId).then(changed)
  else if (action.do === 'toggle-favorite') void toggleFavorite(selectedId).then(changed)
}

/** Runs what a key asks for; false when the key keeps its own meaning too. */
function run(action: ShelfAction, search: HTMLInputElement | null): boolean {
  const { settings, searchQuery, previewOpen } = store.getState()
  switch (action.do) {
    case 'type':
      // The letter itself still goes to the field, which has the focus by then.
      if (previewOpen) return false
      search?.focus()
      return document.activeElement === search && repeatKey(action.letter)
    case 'find':
      search?.focus()
      search?.select()
      return true
    case 'back-out':
      backOut()
      return true
    case 'menu':
      openMenuByKey()
      return true
    case 'undo-delete':
      undoDelete()
      return true
    case 'ask-ai':
      if (settings?.aiEnabled && searchQuery.trim()) requestAskAi(searchQuery)
      else void enter()
      return true
    case 'enter':
      void enter()
      return true
    case 'enter-plain':
      void enterPlain()
      return true
    default:
      runOnClips(action)
      return true
  }
}

/** A long text in the preview takes the keys that scroll; false when there is none. */
function scrollPreview(key: string): boolean {
  const way = key === 'PageDown' ? 1 : key === 'PageUp' ? -1 : 0
  const text = document.querySelector('.preview-text')
  if (!way || !text || text.scrollHeight <= text.clientHeight) return false
  text.scrollBy({ top: way * 0.9 * text.clientHeight })
  return true
}

const CONTROL = 'button, a[href], select, input, [role="button"], [role="tab"], [role="slider"], [role="separator"]'

/** A control reached with the keyboard keeps the keys that work it; a card leaves them to the shelf. */
function isForControl(event: KeyboardEvent): boolean {
  if (event.key !== 'Enter' && event.key !== ' ' && !MOVING_KEYS.has(event.key)) return false
  const control = event.target instanceof Element ? event.target.closest(CONTROL) : null
  // The preview's button needs no arrows, and Tab leads nowhere else from it.
  if (MOVING_KEYS.has(event.key) && control?.closest('.preview')) return false
  return control !== null && !isFocusByPointer() && !control.hasAttribute('data-clip-card')
}

/** The shelf's keys, wherever on the page the focus is. */
export function useKeyboardNavigation() {
  const searchRef = useRef<HTMLInputElement>(null)
  const searchQuery = useAppStore((state) => state.searchQuery)
  const setSearchQuery = useAppStore((state) => state.setSearchQuery)

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { isOverlayVisible, setRevealSensitive } = store.getState()
      if (!isOverlayVisible || isOnboarding(store.getState()) || isLayerOpen()) return
      // Enter that ends the composition of a word belongs to the input method.
      if (event.defaultPrevented || event.isComposing) return

      const inSearch = event.target === searchRef.current
      if (inSearch && isAheadOfRepeated(event)) return event.preventDefault()
      const isTextField = event.target instanceof Element && event.target.matches('input, textarea, [contenteditable]')
      if ((isTextField && !inSearch) || (!inSearch && isForControl(event))) return

      const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
      const press = { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat: isHeldDown(event) }
      const action = shelfActionOf(press, { inSearch, isVertical: isSidebar(store.getState()) })
      if (!action) return
      // Words marked in the preview are copied by the web view itself, which knows no second way to copy.
      if (action.do === 'copy' && hasMarkedText()) return
      if (action.do === 'copy-plain' && hasMarkedText() && document.execCommand('copy')) return event.preventDefault()
      if (store.getState().previewOpen && scrollPreview(event.key)) return event.preventDefault()
      if (MOVING_KEYS.has(event.key)) setRevealSensitive(true)
      if (run(action, searchRef.current)) event.preventDefault()
    }
    const unfollow = followFocusOrigin()
    const letKeyMenusIn = keepOutKeyMenus()
    window.addEventListener('keydown', onKeyDown)
    return () => {
      unfollow()
      letKeyMenusIn()
      window.removeEventListener('keydown', onKeyDown)
    }
  }, [])

  return { searchRef, searchQuery, setSearchQuery }
}
