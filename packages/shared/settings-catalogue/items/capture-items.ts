import type { ItemDef } from '../settings-catalogue.ts'

export const CAPTURE_ITEMS: readonly ItemDef[] = []
