import { PersistedStore } from '../../core/persisted-store.ts'
import type { Store } from '../store/store.ts'

/** Clips off the shelf whose deletion can still be taken back: for their user they are gone, though the library has them. */
const planned = new PersistedStore<{ ids: string[] }>('planned-delete', { ids: [] })

export const plannedDelete = (): string[] => planned.read().ids

export function planDelete(ids: string[]): void {
  if (ids.length > 0 || plannedDelete().length > 0) planned.replace({ ids })
}

/** Of the clip that stands first for the user. */
export const newestHash = (store: Store): string | undefined =>
  store.get<{ hash: string }>(
    `SELECT hash FROM clipboard_items WHERE deleted_at IS NULL AND id NOT IN (SELECT value FROM json_each(?))
     ORDER BY updated_at DESC LIMIT 1`,
    JSON.stringify(plannedDelete()),
  )?.hash
