import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { copyFeedback } from './copy-feedback.ts'
import { interpretSeparator } from '../../ui/paste-separator.ts'

const store = useAppStore

/** A clip that was used moves to its new place on the shelf; false when the core no longer had it. */
export function showAsUsed(clip: ClipboardItem | null): boolean {
  if (clip) {
    store.getState().prependItem(clip)
    const { items, selectedIds } = store.getState()
    if (items[0]?.id === clip.id && selectedIds.size === 0)
      store.setState({ selectedId: clip.id, revealSensitive: false })
  }
  return clip !== null
}

/** Once the shelf has slid away. */
const SEARCH_ENDS_AFTER_MS = 400

/** A paste that closes the shelf ends the search: number keys and the next summon are for the newest clips again. */
export function endSearch() {
  const { searchQuery: found, settings } = store.getState()
  if (!found || settings?.closeOverlayOnPaste === false) return
  setTimeout(() => {
    const { searchQuery, setSearchQuery } = store.getState()
    if (searchQuery === found) setSearchQuery('')
  }, SEARCH_ENDS_AFTER_MS)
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
  if (await showUse(core().clipboard.paste(id), 'The clip could not be pasted')) endSearch()
}

export async function copyClip(id: string) {
  if (await showUse(core().clipboard.copy(id), 'The clip could not be copied')) copyFeedback()
}

/** Pastes or copies clips as one text or list; a failure is said, and leaves them selected for another try. */
export async function writeTogether(ids: readonly string[], paste: boolean): Promise<boolean> {
  const { settings, clearSelection, setToast } = store.getState()
  const separator = interpretSeparator(settings?.multiPasteSeparator)
  const failure = paste ? 'The clips could not be pasted' : 'The clips could not be copied'
  const answer = await core()
    .clipboard.pasteMany([...ids], separator, paste)
    .catch((error: unknown) => ({ ok: false as const, error: errorText(error, failure) }))
  if (answer.ok) {
    clearSelection()
    if (paste) endSearch()
  } else setToast({ message: answer.error || failure })
  return answer.ok
}

export async function copyTogether(ids: readonly string[]) {
  if (await writeTogether(ids, false)) copyFeedback(`${ids.length} clips copied to clipboard`)
}
