import { AccountValues, PersistedStore } from './persisted-store.ts'

/** What the user did to a record that all devices of an account share, epoch ms. */
export interface SharedChange {
  at: number
  isRemoved?: true
}

/**
 * How far the records of one kind (collections, their members, snippets) have been exchanged with an account: so one
 * that is missing there was removed by another device, or never went up.
 */
interface SharedState {
  /** Ids of those that have been in the cloud. */
  known: string[]
  /** Changes made here that have not reached it. */
  changes: Record<string, SharedChange>
}

const store = new PersistedStore<{ accounts: Record<string, Record<string, SharedState>> }>('sync-shared', {
  accounts: {},
})
const accounts = new AccountValues(store, 'accounts')

export const readSharedState = (userId: string, kind: string): SharedState => ({
  known: [],
  changes: {},
  ...accounts.get(userId)?.[kind],
})

export const writeSharedState = (userId: string, kind: string, state: SharedState): void =>
  accounts.set(userId, { ...accounts.get(userId), [kind]: state })
