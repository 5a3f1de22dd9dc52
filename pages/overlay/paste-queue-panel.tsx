export function PasteQueuePanel(_props: { onClose: () => void }) {
  return null
}
