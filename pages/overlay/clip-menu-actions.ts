import type { ClipboardListItem } from '../../packages/shared/clip.ts'
import type { ClipMenuAction } from '../../packages/shared/vellumate-api.ts'
import type { AiResult } from './ai-button.tsx'

/** What a pick may open on the shelf. */
export interface ClipMenuPanels {
  setAiResult: (result: AiResult | null) => void
  setSharing: (item: ClipboardListItem | null) => void
}

/** Carries out what the user picked in a clip's context menu. */
export async function runClipMenuAction(_pick: ClipMenuAction, _panels: ClipMenuPanels): Promise<void> {}
