import type { ItemDef } from '../settings-catalogue.ts'

export const ENCRYPTION_ITEMS: readonly ItemDef[] = []
