import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'

/**
 * Clips found by their meaning, and some single updates, come without their content. Dragging, previewing and
 * code in its lines need it: this fetches it into the list.
 */
export async function completeClips(ids: Iterable<string>) {
  const { items, updateItem } = useAppStore.getState()
  const wanted = new Set(ids)
  const incomplete = items.filter((item) => wanted.has(item.id) && item.content === '' && item.type !== 'image')
  for (const { id } of incomplete) {
    const clip = await core()
      .clipboard.get(id)
      .catch(() => null)
    if (clip?.content) updateItem(clip)
  }
}
