import type { ItemDef } from '../settings-catalogue.ts'

export const AI_ITEMS: readonly ItemDef[] = []
