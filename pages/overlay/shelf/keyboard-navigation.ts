import { useEffect, useRef } from 'react'
import { fileNamesOf, isPreviewableMediaClip } from '../../../packages/shared/clip-media.ts'
import { core } from '../../bridge/vellumate.ts'
import { isOnboarding, isSidebar, useAppStore } from '../../store/app-store.ts'
import { isLayerOpen } from '../../ui/layers.ts'
import { requestAskAi } from '../ai/ask-ai.ts'
import { cancelCopy } from '../card/waiting-copy.ts'
import { CAPTURE_GHOST_ID, isCaptureGhost } from '../../store/capture-placeholder.ts'
import { chosenOf, clipsToUse, selectedIdOf } from '../../store/selection.ts'
import {
  copyClip,
  copyTogether,
  duplicateClip,
  pasteClip,
  showUse,
  toggleMark,
  writeTogether,
} from '../clips/clip-commands.ts'
import { copyFeedback } from '../clips/copy-feedback.ts'
import { choose } from '../../ui/choosing.ts'
import { hasMarkedText, isHeldDown } from '../../ui/own-keys.ts'
import { followFocusOrigin, isFocusByPointer } from '../../ui/focus-origin.ts'
import { deleteWithUndo, undoDelete } from '../clips/pending-delete.ts'
import { isViewShown, waitForShelf } from '../clips/shelf-view.ts'
import { shelfStrip, showSelected } from '../clips/shelf-strip.ts'
import { keepOutKeyMenus, openMenuByKey } from './card-menu.ts'
import { repeatKey } from '../../ui/repeat-key.ts'
import { MOVING_KEYS, shelfActionOf, type MovingAction, type ShelfAction } from './shelf-keys.ts'

const store = useAppStore

async function copySelected() {
  const [id, ...others] = clipsToUse(store.getState())
  if (id && others.length > 0) await copyTogether([id, ...others])
  else if (id) await copyClip(id)
}

async function copySelectedPlain() {
  const [id, ...others] = clipsToUse(store.getState())
  if (!id || others.length > 0) return
  if (await showUse(core().clipboard.copyPlain(id), 'The clip could not be copied'))
    copyFeedback('Copied as plain text')
}

/** Pastes what is selected; a single clip also without its formatting. */
async function pasteSelected(isPlain = false) {
  const { clipboard } = core()
  const paste = store.getState().settings?.pasteOnEnter !== false
  const [id, ...others] = clipsToUse(store.getState())
  if (!id) return
  if (others.length > 0) await writeTogether([id, ...others], paste)
  else if (isPlain) await showUse(clipboard.pastePlain(id), 'The clip could not be pasted')
  else if (paste) await pasteClip(id)
  else await showUse(clipboard.copy(id), 'The clip could not be copied')
}

/** Enter: several clips, a snippet's trigger, the best match of what was typed, or the selected clip. */
async function enter(isPlain = false) {
  const { selectedIds, searchQuery, settings } = store.getState()
  const typed = searchQuery.trim()
  if (selectedIds.size > 1) return pasteSelected()
  if (typed && !isPlain) {
    const expanded = await core()
      .snippets.expand(typed, settings?.pasteOnEnter !== false)
      .catch(() => ({ ok: false }))
    if (expanded.ok) return store.getState().setSearchQuery('')
  }
  // Right after a search or a change of tab the selection is still one that nobody sees any more.
  if (!(await waitForShelf())) {
    if (typed) store.getState().setToast({ message: 'Still searching — press Enter again in a moment' })
    return
  }
  if (typed && settings?.aiEnabled && store.getState().items.length === 0) requestAskAi(typed)
  else await pasteSelected(isPlain)
}

function backOut() {
  const { previewOpen, setPreviewOpen, selectedIds, clearSelection } = store.getState()
  if (previewOpen) setPreviewOpen(false)
  else if (selectedIds.size > 0) clearSelection()
  else void core().overlay.hide()
}

async function preview() {
  const { previewOpen, setPreviewOpen, setToast, items } = store.getState()
  const selectedId = selectedIdOf(store.getState())
  const clip = items.find(({ id }) => id === selectedId)
  if (previewOpen) setPreviewOpen(false)
  else if (!clip || clip.metadata.sensitive === true || isCaptureGhost(clip)) return
  else if (clip.type !== 'file' || isPreviewableMediaClip(clip) || fileNamesOf(clip).length > 1) setPreviewOpen(true)
  else {
    // Only the system knows how to show the contents of any file.
    const answer = await core().clipboard.quickLook(clip.id)
    if (!answer.ok && answer.error) setToast({ message: answer.error, durationMs: 4000 })
  }
}

/** Goes along the clips that were asked for: an arrow right behind a search means its second match. */
async function move(action: MovingAction): Promise<boolean> {
  const strip = isViewShown(store.getState()) ? shelfStrip.current : null
  if (!(await waitForShelf())) return false
  const { items, setChosenId } = store.getState()
  const last = items.length - 1
  let goal = 0
  if (action.do === 'go') goal = action.to === 'first' ? 0 : last
  else {
    const selectedId = selectedIdOf(store.getState())
    const place = items.findIndex(({ id }) => id === selectedId)
    // Whoever has scrolled away without choosing begins at what they look at.
    const near = strip && !chosenOf(store.getState()) ? strip.nearestInSight(place) : place
    goal = near === place ? place + action.by : near
  }
  const clip = items[Math.max(0, Math.min(goal, last))]
  if (clip) setChosenId(clip.id)
  showSelected()
  return true
}

/** The last arrow, while it waits for the shelf. What is pressed behind it is meant for the clip that it leads to. */
let waitingMove: Promise<boolean> | null = null

function startMove(action: MovingAction) {
  const mine = move(action)
  waitingMove = mine
  void mine.finally(() => {
    if (waitingMove === mine) waitingMove = null
  })
}

/** Acts on the shelf's clips, which must be in sight. */
function runOnClips(action: ShelfAction) {
  if (!isViewShown(store.getState())) return
  switch (action.do) {
    case 'preview':
      return void preview()
    case 'copy':
      return void copySelected()
    case 'copy-plain':
      return void copySelectedPlain()
    case 'delete':
      return deleteWithUndo(clipsToUse(store.getState()))
  }
  const selectedId = selectedIdOf(store.getState())
  if (!selectedId || selectedId === CAPTURE_GHOST_ID) return
  if (action.do === 'duplicate') void duplicateClip(selectedId)
  else if (action.do === 'toggle-pin') void toggleMark(selectedId, 'togglePin')
  else if (action.do === 'toggle-favorite') void toggleMark(selectedId, 'toggleFavorite')
}

/** Runs what a key asks for; false when the key keeps its own meaning too. */
function run(action: ShelfAction, search: HTMLInputElement | null): boolean {
  const { settings, searchQuery, previewOpen, toast } = store.getState()
  switch (action.do) {
    case 'type':
      // The letter itself still goes to the field, which has the focus by then.
      if (previewOpen) return false
      search?.focus()
      return document.activeElement === search && repeatKey()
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
      // What is offered on screen was deleted last: a clip or a collection.
      if (toast?.actionLabel === 'Undo') toast.onAction?.()
      else undoDelete()
      return true
    case 'ask-ai':
      if (settings?.aiEnabled && searchQuery.trim()) requestAskAi(searchQuery)
      else void choose(enter)
      return true
    case 'enter':
      void choose(enter)
      return true
    case 'enter-plain':
      void choose(() => enter(true))
      return true
    case 'move':
    case 'go':
      startMove(action)
      return true
    default:
      if (waitingMove) void waitingMove.then((hasMoved) => hasMoved && runOnClips(action))
      else runOnClips(action)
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

const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta']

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
      // A key that no page takes goes round the window once more. Is that hidden by then, the web view loses the next one,
      // which is meant for the shelf. So this takes what was typed behind a paste, and Control and Shift of the shortcut
      // that closes the shelf.
      if (!isOverlayVisible || MODIFIERS.includes(event.key)) return event.preventDefault()
      if (isOnboarding(store.getState()) || isLayerOpen()) return
      // Enter that ends the composition of a word belongs to the input method.
      if (event.defaultPrevented || event.isComposing) return

      const inSearch = event.target === searchRef.current
      const isTextField = event.target instanceof Element && event.target.matches('input, textarea, [contenteditable]')
      if ((isTextField && !inSearch) || (!inSearch && isForControl(event))) return

      const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
      const press = { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat: isHeldDown(event) }
      const action = shelfActionOf(press, { inSearch, isVertical: isSidebar(store.getState()) })
      if (!action) return
      // Who closes the shelf or types on right behind a click still wants the copy.
      if (action.do !== 'back-out' && action.do !== 'type') cancelCopy()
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
