import type { Store } from './store.ts'

/** From this length on a text takes milliseconds to read and to open. */
export const LONG_TEXT = 200_000
const REMEMBERED_MS = 60_000

/** A clip's content, unsealed. */
export function contentOf(store: Store, id: string): string {
  if (store.longText?.id === id) return store.longText.content
  const row = store.get<{ content: string }>('SELECT content FROM clipboard_items WHERE id = ?', id)
  const content = row ? store.cipher.decrypt(row.content) : ''
  rememberContent(store, id, content)
  return content
}

/** Keeps the last long text at hand: who stores, pastes or describes a clip asks for it several times. */
export function rememberContent(store: Store, id: string, content: string): void {
  if (content.length < LONG_TEXT) return
  forgetContent(store, store.longText?.id)
  const timer = setTimeout(() => forgetContent(store, id), REMEMBERED_MS).unref()
  store.longText = { id, content, timer }
}

/** To be called when a clip's content is written. */
export function forgetContent(store: Store, id: string | undefined): void {
  if (!id || store.longText?.id !== id) return
  clearTimeout(store.longText.timer)
  store.longText = null
}
