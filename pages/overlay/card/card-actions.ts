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

/** With the application that the system has for it. */
export async function openFile(id: string) {
  const answer = await core().clipboard.openItem(id)
  if (!answer.ok && answer.error) say(answer.error)
}

/** Opens what a link or file card stands for. */
export function handleOpen({ id, type, content, metadata }: ClipboardListItem) {
  if (type === 'url') openAddress(metadata.url || content)
  if (type === 'file') void openFile(id)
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
