import { getSettingItem } from '../../packages/shared/settings-catalogue/settings-catalogue.ts'
import { genericRenderer } from './controls/generic-rows.tsx'
import type { RowRenderer, RowTable } from './model/row-renderer.ts'
import { accountRows } from './rows/account-rows.tsx'
import { aiRows } from './rows/ai-rows.tsx'
import { appearanceRows } from './rows/appearance-rows.tsx'
import { captureRows } from './rows/capture-rows.tsx'
import { encryptionRows } from './rows/encryption-rows.tsx'
import { helpRows } from './rows/help-rows.tsx'
import { libraryRows } from './rows/library-rows.tsx'
import { pasteRows } from './rows/paste-rows.tsx'
import { privacyRows } from './rows/privacy-rows.tsx'
import { syncRows } from './rows/sync-rows.tsx'

const SPECIFIC_ROWS: RowTable = {
  ...accountRows,
  ...syncRows,
  ...encryptionRows,
  ...captureRows,
  ...privacyRows,
  ...pasteRows,
  ...aiRows,
  ...appearanceRows,
  ...libraryRows,
  ...helpRows,
}

/** A new renderer is a new component, which would lose what the user is typing: each row keeps its first one. */
const renderers = new Map<string, RowRenderer | null>()

/** How a row is drawn; null for a row that is not. */
export function rendererFor(itemId: string): RowRenderer | null {
  let renderer = renderers.get(itemId)
  if (renderer === undefined) {
    const item = getSettingItem(itemId)
    const { Control, ...details } = { ...(item && genericRenderer(item)), ...SPECIFIC_ROWS[itemId] }
    renderer = Control ? { Control, ...details } : null
    renderers.set(itemId, renderer)
  }
  return renderer
}
