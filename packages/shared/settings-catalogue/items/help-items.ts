import type { ItemDef } from '../settings-catalogue.ts'

export const HELP_ITEMS: readonly ItemDef[] = []
