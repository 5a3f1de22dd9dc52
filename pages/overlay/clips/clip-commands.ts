import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { SYSTEM_COLLECTIONS } from '../../../packages/shared/search-filters.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { clearResultCache } from './result-cache.ts'
import { copyFeedback } from './copy-feedback.ts'
import { showSelected } from './shelf-strip.ts'
import { interpretSeparator } from '../../ui/paste-separator.ts'

const store = useAppStore

/** A clip that was used moves to its new place on the shelf; false when the core no longer had it. */
function showAsUsed(clip: ClipboardItem | null): boolean {
  if (clip) {
    clearResultCache()
    store.getState().prependItem(clip)
    store.getState().setRevealSensitive(false)
  }
  return clip !== null
}

/** As `showAsUsed`, once the core has answered; why it could not use the clip is said. */
export async function showUse(clip: Promise<ClipboardItem | null>, failure: string): Promise<boolean> {
  try {
    return showAsUsed(await clip)
  } catch (error) {
    store.getState().setToast({ message: errorText(error, failure) })
    return false
  }
}

export async function pasteClip(id: string) {
  await showUse(core().clipboard.paste(id), 'The clip could not be pasted')
}

export async function copyClip(id: string) {
  if (await showUse(core().clipboard.copy(id), 'The clip could not be copied')) copyFeedback()
}

/** What is said of a mark that a clip got or lost, since only its card shows it. */
const MARK_NEWS = {
  togglePin: ({ isPinned }: ClipboardItem) => (isPinned ? 'Pinned' : 'Unpinned'),
  toggleFavorite: ({ isFavorite }: ClipboardItem) => (isFavorite ? 'Added to favorites' : 'Removed from favorites'),
  toggleSensitive: ({ metadata }: ClipboardItem) => (metadata.sensitive ? 'Marked as sensitive' : 'Shown as normal'),
}

export async function toggleMark(id: string, toggle: keyof typeof MARK_NEWS) {
  const clip = await core().clipboard[toggle](id)
  if (!clip) return
  store.getState().updateItem(clip)
  store.getState().setToast({ message: MARK_NEWS[toggle](clip), durationMs: 1800 })
}

/** Whether the user chose the clips of the open tab one by one: a new copy is not among them. */
function isTabOfChosen(): boolean {
  const { collections, selectedCollectionId } = store.getState()
  const tab = collections.find(({ id }) => id === selectedCollectionId)
  return tab?.kind === 'manual' || tab?.id === SYSTEM_COLLECTIONS.PINNED || tab?.id === SYSTEM_COLLECTIONS.FAVORITES
}

/** The copy is selected in place of its original, where both are listed. */
export async function duplicateClip(id: string) {
  const copy = await core().clipboard.duplicate(id)
  if (!copy) return
  if (!isTabOfChosen()) showAsUsed(copy)
  const { items, chosenId, setChosenId, setToast } = store.getState()
  if (!items.some((item) => item.id === copy.id)) return setToast({ message: 'Duplicated', durationMs: 1800 })
  if (chosenId === id) setChosenId(copy.id)
  showSelected()
}

/** Pastes or copies clips as one text or list; a failure is said, and leaves them selected for another try. */
export async function writeTogether(ids: readonly string[], paste: boolean): Promise<boolean> {
  const { settings, clearSelection, setToast } = store.getState()
  const separator = interpretSeparator(settings?.multiPasteSeparator)
  const failure = paste ? 'The clips could not be pasted' : 'The clips could not be copied'
  const answer = await core()
    .clipboard.pasteMany([...ids], separator, paste)
    .catch((error: unknown) => ({ ok: false as const, error: errorText(error, failure) }))
  if (answer.ok) clearSelection()
  else setToast({ message: answer.error || failure })
  return answer.ok
}

export async function copyTogether(ids: readonly string[]) {
  if (await writeTogether(ids, false)) copyFeedback(`${ids.length} clips copied to clipboard`)
}
