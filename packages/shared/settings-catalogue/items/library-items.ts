import type { ItemDef } from '../settings-catalogue.ts'

export const LIBRARY_ITEMS: readonly ItemDef[] = []
