import type { ItemDef } from '../settings-catalogue.ts'

export const PRIVACY_ITEMS: readonly ItemDef[] = []
