import type { ClipboardListItem } from '../../packages/shared/clip.ts'

export function ShareSheet(_props: { item: ClipboardListItem; onClose: () => void }) {
  return null
}
