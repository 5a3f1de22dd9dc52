import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { isSharedAlbumId, isSharedClipItem } from '../../../packages/shared/cloud-clips.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { CAPTURE_GHOST_ID } from '../../store/capture-placeholder.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { showSelected } from './shelf-strip.ts'

/** How long the shelf offers the way back. */
export const UNDO_MS = 5000
const COMMIT_MS = 5200
const LAST_DELETE_KEY = 'vellumate.lastDeleteAt'
const DELETE_EDUCATION_QUIET_MS = 7 * 24 * 3600_000

interface PendingDelete {
  ids: ReadonlySet<string>
  /** The selection before, and the one that took its place. */
  selectedId: string | null
  heirId: string | null
  at: number
  timer: ReturnType<typeof setTimeout>
}

/** What the list data must know to keep counting where its pages start. */
interface DeleteListener {
  onCommitted: (ids: ReadonlySet<string>) => void
  /** Shows the clips again, where the library has them in the present view. */
  onUndone: () => Promise<void>
}

let pending: PendingDelete | null = null

/** Tells the core what is about to go, so that it goes also when the program ends before. */
const plan = (ids: Iterable<string>) =>
  void core()
    .clipboard.planDelete([...ids])
    .catch(() => {})

let listener: DeleteListener | null = null

export function listenToDeletes(next: DeleteListener): () => void {
  listener = next
  return () => {
    if (listener === next) listener = null
  }
}

/** Clips that the core has been told to delete, until it answers: a list that it made before may still name them. */
const leaving = new Set<string>()

/** Clips whose deletion can still be undone are gone for the user, though the core has them yet. */
export const isPendingDelete = (id: string) => leaving.has(id) || (pending?.ids.has(id) ?? false)

/** A clip copied again after its deletion is wanted: it stays, and only the others go. */
export function keepIfCopiedAnew(clip: ClipboardListItem): boolean {
  if (!pending?.ids.has(clip.id)) return true
  if (clipShelfRecency(clip) <= pending.at) return false
  pending.ids = new Set([...pending.ids].filter((id) => id !== clip.id))
  plan(pending.ids)
  return true
}

/** Whether to say where deleted clips go: at the first deletion, and again after a quiet week. */
export function shouldExplainDelete(now = Date.now()): boolean {
  try {
    const last = Number(localStorage.getItem(LAST_DELETE_KEY) ?? 0)
    localStorage.setItem(LAST_DELETE_KEY, String(now))
    return !Number.isFinite(last) || now - last > DELETE_EDUCATION_QUIET_MS
  } catch {
    return false
  }
}

function take(): PendingDelete | null {
  const taken = pending
  pending = null
  if (taken) clearTimeout(taken.timer)
  return taken
}

/** A clip that other people share may not be this user's to delete. */
function putBack(error: unknown) {
  void listener?.onUndone()
  useAppStore.getState().setToast({ message: errorText(error, 'The clip could not be deleted') })
}

/** Sends a deletion that can no longer be undone to the core. */
export function flushPendingDelete() {
  const taken = take()
  if (!taken) return
  const ids = [...taken.ids]
  for (const id of ids) leaving.add(id)
  const stay = () => ids.forEach((id) => leaving.delete(id))
  if (ids.length > 0)
    core()
      .clipboard.deleteMany(ids)
      .then(stay, (error: unknown) => {
        stay()
        putBack(error)
      })
  listener?.onCommitted(taken.ids)
  const { toast, setToast } = useAppStore.getState()
  if (toast?.onAction === undoDelete) setToast(null)
}

/** Brings back what was deleted last, while that is still possible. */
export function undoDelete() {
  const taken = take()
  if (!taken) return
  plan([])
  const { chosenId, setToast, setChosenId } = useAppStore.getState()
  setToast(null)
  const areBack = listener?.onUndone()
  if (chosenId === taken.heirId) setChosenId(taken.selectedId)
  void areBack?.then(showSelected)
}

/** The selected clip or, when it goes, the one beside it: so that deleting goes on where it was. */
function heirOf(selectedId: string | null, items: readonly ClipboardListItem[], ids: ReadonlySet<string>) {
  const place = Math.max(
    0,
    items.findIndex((item) => item.id === selectedId),
  )
  const stays = (item: ClipboardListItem) => !ids.has(item.id)
  return (items.slice(place).find(stays) ?? items.slice(0, place).findLast(stays))?.id ?? null
}

/** What people share has no Recently Deleted: after the undo it is gone. */
function whereGone(clips: readonly ClipboardListItem[], count: number): string {
  const several = count > 1 ? `${count} clips ` : ''
  if (clips.some(isSharedClipItem)) {
    const isOfAll = clips.some(({ collectionIds }) => collectionIds.some(isSharedAlbumId))
    return `Deleted ${several}for ${isOfAll ? 'everyone who shares this collection' : 'good'}`
  }
  const moved = `Moved ${several}to Recently Deleted`
  return shouldExplainDelete() ? `${moved} — restore from Settings within 30 days` : moved
}

/** Takes clips off the shelf at once, and from the library a little later unless the user wants them back. */
export function deleteWithUndo(idList: readonly string[]) {
  // The placeholder of a copy under way is no clip yet.
  const ids = new Set(idList.filter((id) => id !== CAPTURE_GHOST_ID))
  if (ids.size === 0) return
  flushPendingDelete()
  const { items, setToast } = useAppStore.getState()
  const clips = items.filter((item) => ids.has(item.id))
  const selectedId = selectedIdOf(useAppStore.getState())
  const heirId = heirOf(selectedId, items, ids)
  pending = { ids, selectedId, heirId, at: Date.now(), timer: setTimeout(flushPendingDelete, COMMIT_MS) }
  plan(ids)
  // Nobody went to the card that follows: a secret on it stays hidden.
  const left = items.filter((item) => !ids.has(item.id))
  useAppStore.setState({ items: left, chosenId: heirId, revealSensitive: false, selectedIds: new Set() })
  showSelected()
  setToast({ message: whereGone(clips, ids.size), actionLabel: 'Undo', onAction: undoDelete, durationMs: UNDO_MS })
}
