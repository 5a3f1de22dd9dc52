import type { ItemDef } from '../settings-catalogue.ts'

export const ACCOUNT_ITEMS: readonly ItemDef[] = []
