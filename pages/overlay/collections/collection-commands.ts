import type { Collection } from '../../../packages/shared/search-filters.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { UNDO_MS } from '../clips/pending-delete.ts'
import { clearResultCache } from '../clips/result-cache.ts'

const store = useAppStore

export async function refreshCollections() {
  store.getState().setCollections(await core().collections.list())
}

const logged = <Answer>(request: Promise<Answer>) =>
  request.catch((error: unknown) => {
    console.warn('[collections] a request failed', error)
    return null
  })

/** Waits for a change; the tabs then show what the core has made of it, whether it worked or not. */
async function change<Answer>(request: Promise<Answer>): Promise<Answer | null> {
  const answer = await logged(request)
  await logged(refreshCollections())
  return answer
}

export const hideCollection = ({ id }: Collection) => change(core().collections.setEnabled(id, false))

export async function restoreCollection({ id }: Collection) {
  await change(core().collections.setEnabled(id, true))
  store.getState().setSelectedCollectionId(id)
}

export async function deleteCollection({ id, name }: Collection) {
  const { setToast, selectedCollectionId, setSelectedCollectionId } = store.getState()
  const { deleteWithUndo, undoDelete } = core().collections
  if (!(await change(deleteWithUndo(id)))) return
  const onAction = async () => {
    setToast(null)
    await change(undoDelete())
    if (selectedCollectionId === id) setSelectedCollectionId(id)
  }
  setToast({ message: `Deleted “${name}”`, actionLabel: 'Undo', onAction: () => void onAction(), durationMs: UNDO_MS })
}

export const renameCollection = ({ id }: Collection, name: string) => change(core().collections.rename(id, name))

/** The new collection is opened once its tab is there: until then nothing of that id could be selected. */
export async function createCollection(name: string) {
  const created = await change(core().collections.create(name))
  if (created) store.getState().setSelectedCollectionId(created.id)
}

/** `order` names every collection, the hidden ones too. */
export async function reorderCollections(order: readonly string[]) {
  const { collections, setCollections } = store.getState()
  setCollections(order.flatMap((id) => collections.find((collection) => collection.id === id) ?? []))
  await change(core().collections.reorder([...order]))
}

/** Puts clips into a collection one after another, as far as that works, and says what came of it. */
export async function addToCollection(collectionId: string, clipIds: readonly string[]) {
  const { collections, setToast } = store.getState()
  const name = collections.find(({ id }) => id === collectionId)?.name || 'collection'
  const failed = 'Could not add to collection'
  let added = 0
  try {
    for (const id of clipIds) {
      if (await core().collections.addItem(collectionId, id)) added++
    }
    if (added === 0) setToast({ message: failed, durationMs: 4500 })
    else setToast({ message: added > 1 ? `Added ${added} clips to ${name}` : `Added to ${name}` })
  } catch (error) {
    setToast({ message: errorText(error, failed), durationMs: 4500 })
  }
  // What was seen of this collection before lacks the new clips.
  if (added > 0) clearResultCache()
}
