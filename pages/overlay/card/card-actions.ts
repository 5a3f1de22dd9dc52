import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { mapsSearchUrl } from '../../../packages/shared/maps-links.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'

export const say = (message: string) => useAppStore.getState().setToast({ message, durationMs: 4000 })

export function openAddress(address: string) {
  // The shelf would lie on what opens, without the keyboard.
  if (address)
    void core()
      .shell.openExternal(address)
      .then(() => core().overlay.hide())
}

/** Opens a link in the browser and files with the application that the system has for them. */
export async function handleOpen({ id, type, content, metadata }: ClipboardListItem) {
  if (type === 'url') openAddress(metadata.url || content)
  if (type !== 'file') return
  const answer = await core().clipboard.openItem(id)
  if (!answer.ok && answer.error) say(answer.error)
}

export function handleMap(address: string) {
  openAddress(mapsSearchUrl(useAppStore.getState().settings?.mapsProvider ?? 'apple', address))
}

export function previewClip(id: string) {
  const { setChosenId, setPreviewOpen } = useAppStore.getState()
  setChosenId(id)
  setPreviewOpen(true)
}

export async function downloadClip(id: string) {
  const answer = await core().clipboard.downloadFile(id, { skipConfirm: true })
  if (answer.ok && answer.path) say(`Saved to ${answer.path}`)
  else if (!answer.ok && answer.error && answer.error !== 'cancelled') say(answer.error)
}

export async function handleRetry(id: string) {
  const answer = await core().clipboard.retryTransfer(id)
  if (!answer.ok && answer.error) say(answer.error)
}
