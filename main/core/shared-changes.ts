import { AccountValues, PersistedStore } from './persisted-store.ts'

/** What the user did to a record that all devices of an account share, epoch ms. */
export interface SharedChange {
  at: number
  /** The version that was changed, by its time in the account; not known for one that was never there. */
  over?: number
  isRemoved?: true
}

/**
 * How far the records of one kind (collections, their members, snippets) have been exchanged with an account: so one
 * that is missing there was removed by another device, or never went up.
 */
interface SharedState {
  /** Those that have been in the cloud, by their ids: the time of the version that this device knows, 0 for any. */
  known: Record<string, number>
  /** Changes made here that have not reached it. */
  changes: Record<string, SharedChange>
}

const store = new PersistedStore<{ accounts: Record<string, Record<string, SharedState>> }>('sync-shared', {
  accounts: {},
})
const accounts = new AccountValues(store, 'accounts')

export function readSharedState(userId: string, kind: string): SharedState {
  const { known = {}, changes = {} } = accounts.get(userId)?.[kind] ?? {}
  // Earlier versions of the program noted only the ids.
  return { known: Array.isArray(known) ? Object.fromEntries(known.map((id: string) => [id, 0])) : known, changes }
}

export const writeSharedState = (userId: string, kind: string, state: SharedState): void =>
  accounts.set(userId, { ...accounts.get(userId), [kind]: state })
