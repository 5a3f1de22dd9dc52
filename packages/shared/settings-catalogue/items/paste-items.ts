import type { ItemDef } from '../settings-catalogue.ts'

export const PASTE_ITEMS: readonly ItemDef[] = []
