import type { ItemDef } from '../settings-catalogue.ts'

export const SYNC_ITEMS: readonly ItemDef[] = []
