import type { ItemDef } from '../settings-catalogue.ts'

export const APPEARANCE_ITEMS: readonly ItemDef[] = []
