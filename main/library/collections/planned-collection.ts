import { PersistedStore } from '../../core/persisted-store.ts'

/** The collection whose deletion can still be taken back: for its user it is gone, though all of it is still there. */
const planned = new PersistedStore<{ id: string }>('planned-collection', { id: '' })

export const plannedCollection = (): string => planned.read().id

export function planCollectionDelete(id: string): void {
  if (id !== plannedCollection()) planned.replace({ id })
}
