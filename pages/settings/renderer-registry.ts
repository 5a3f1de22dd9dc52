import { getSettingItem } from '../../packages/shared/settings-catalogue/settings-catalogue.ts'
import { genericRenderer } from './generic-rows.tsx'
import type { RowRenderer, RowTable } from './row-renderer.ts'
import { ACCOUNT_ROWS } from './rows/account-rows.tsx'
import { AI_ROWS } from './rows/ai-rows.tsx'
import { APPEARANCE_ROWS } from './rows/appearance-rows.tsx'
import { CAPTURE_ROWS } from './rows/capture-rows.tsx'
import { ENCRYPTION_ROWS } from './rows/encryption-rows.tsx'
import { HELP_ROWS } from './rows/help-rows.tsx'
import { LIBRARY_ROWS } from './rows/library-rows.tsx'
import { PASTE_ROWS } from './rows/paste-rows.tsx'
import { PRIVACY_ROWS } from './rows/privacy-rows.tsx'
import { SYNC_ROWS } from './rows/sync-rows.tsx'

const SPECIFIC_ROWS: RowTable = {
  ...ACCOUNT_ROWS,
  ...SYNC_ROWS,
  ...ENCRYPTION_ROWS,
  ...CAPTURE_ROWS,
  ...PRIVACY_ROWS,
  ...PASTE_ROWS,
  ...AI_ROWS,
  ...APPEARANCE_ROWS,
  ...LIBRARY_ROWS,
  ...HELP_ROWS,
}

/** A new renderer is a new component, which would lose what the user is typing: each row keeps its first one. */
const renderers = new Map<string, RowRenderer | null>()

/** How a row is drawn; null for a row that is not. */
export function rendererFor(itemId: string): RowRenderer | null {
  let renderer = renderers.get(itemId)
  if (renderer === undefined) {
    const item = getSettingItem(itemId)
    renderer = SPECIFIC_ROWS[itemId] ?? (item ? genericRenderer(item) : null)
    renderers.set(itemId, renderer)
  }
  return renderer
}
