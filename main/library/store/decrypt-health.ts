import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import { isEncrypted } from './at-rest-cipher.ts'
import type { Store } from './store.ts'

/** Whether the newest clips still open with this device's key. */
export function probeDecryptHealth(store: Store, sample = 25): { sampled: number; failed: number } {
  const rows = store.all<{ content: string }>(
    `SELECT content FROM clipboard_items WHERE octet_length(content) < ${LONG_TEXT} AND substr(content, 1, 7) = 'enc:v1:'
     ORDER BY updated_at DESC LIMIT ?`,
    sample,
  )
  return {
    sampled: rows.length,
    failed: rows.filter(({ content }) => isEncrypted(store.cipher.decrypt(content))).length,
  }
}
