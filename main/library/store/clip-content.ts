import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { isEncrypted } from './at-rest-cipher.ts'
import { memoryOf, type Store } from './store.ts'

const REMEMBERED_MS = 60_000

/** The last long text that was stored or read: storing, pasting and describing a clip each ask for it. */
const lastLongText = memoryOf((store) => {
  const last = { id: '', content: '', timer: undefined as NodeJS.Timeout | undefined }
  store.writes.on('clip', ({ id, columns }) => {
    if (id === last.id && columns.content !== undefined) forget(last)
  })
  return last
})

function forget(last: { id: string; content: string; timer?: NodeJS.Timeout }): void {
  clearTimeout(last.timer)
  last.id = last.content = ''
}

/** A clip's content, unsealed. */
export function contentOf(store: Store, id: string): string {
  const last = lastLongText(store)
  if (last.id === id) return last.content
  const row = store.get<{ content: string }>('SELECT content FROM clipboard_items WHERE id = ?', id)
  const content = row ? store.cipher.decrypt(row.content) : ''
  rememberContent(store, id, content)
  return content
}

type ReadClip = Pick<ClipboardItem, 'id' | 'content'>

/** Whether a clip was sealed with a key that is lost: its content is then the envelope itself. */
export function isUnreadable(store: Store, { id, content }: ReadClip): boolean {
  if (!isEncrypted(content)) return false
  const row = store.get<{ content: string }>('SELECT content FROM clipboard_items WHERE id = ?', id)
  return row?.content === content
}

export function refuseUnreadable(store: Store, clip: ReadClip): void {
  if (isUnreadable(store, clip))
    throw new Error('This clip cannot be read any more: the key that it was encrypted with is lost.')
}

/** Keeps a long text at hand for a while. */
export function rememberContent(store: Store, id: string, content: string): void {
  if (content.length < LONG_TEXT) return
  const last = lastLongText(store)
  forget(last)
  const timer = setTimeout(() => last.id === id && forget(last), REMEMBERED_MS).unref()
  Object.assign(last, { id, content, timer })
}
