import { detectProvenance } from '../../../packages/shared/provenance.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { contentOf } from '../store/clip-content.ts'
import { mergeItemMetadata } from '../clips/clip-updates.ts'
import { recordOf, textOf } from '../clips/metadata-values.ts'
import { buildHeuristicSearchContext } from '../clips/search-context.ts'
import { openTexts } from '../store/sensitive-texts.ts'
import { eachClip, startPass } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

/** Finds out, for clips of older versions, what their text is and who wrote it. */
export function backfillProvenance(store: Store, onDone: () => void = () => {}): void {
  if (!isCrashSafeMode()) startPass(store, '[provenance]', addProvenance(store, onDone))
}

function* addProvenance(store: Store, onDone: () => void) {
  addCrashBreadcrumb('search', 'provenance_backfill_start')
  let [updated, examined] = [0, 0]
  for (const row of eachClip(store, "deleted_at IS NULL AND type IN ('text', 'code', 'url')")) {
    if (row) examined++
    const metadata = row && openTexts(store, row)?.metadata
    const content = metadata && !metadata.provenance ? contentOf(store, row.id) : ''
    if (metadata && content) {
      const title = textOf(metadata.sourceWindowTitle) || null
      mergeItemMetadata(store, row.id, { provenance: detectProvenance(content, row.source_app, Date.now(), title) })
      updated++
    }
    yield
  }
  addCrashBreadcrumb('search', 'provenance_backfill_complete')
  if (updated > 0) console.log(`[provenance] updated ${updated} of ${examined} clips`)
  onDone()
}

/** Brings the search context of every clip up to date, and hands those that an AI has not described to `onEnrich`. */
export function backfillSearchContext(store: Store, onEnrich?: (id: string) => void): void {
  if (!isCrashSafeMode()) startPass(store, '[search-context]', refreshContexts(store, onEnrich))
}

function* refreshContexts(store: Store, onEnrich?: (id: string) => void) {
  addCrashBreadcrumb('search', 'search_context_backfill_start')
  let [updated, examined] = [0, 0]
  for (const row of eachClip(store, 'deleted_at IS NULL')) {
    if (row) examined++
    const clip = row && openTexts(store, row)
    if (clip && recordOf(clip.metadata.searchContext).source !== 'cloud-ai') {
      const { type, source_app: sourceApp, created_at: createdAt } = row
      const searchContext = buildHeuristicSearchContext({ ...clip, type, sourceApp, createdAt })
      if (!sameHeuristicContext(clip.metadata.searchContext, searchContext)) {
        mergeItemMetadata(store, row.id, { searchContext })
        updated++
      }
      if (type !== 'image') onEnrich?.(row.id)
    }
    yield
  }
  addCrashBreadcrumb('search', 'search_context_backfill_complete')
  if (updated > 0) console.log(`[search-context] updated ${updated} of ${examined} clips`)
}

/** Whether two contexts say the same, whenever they were made. */
export function sameHeuristicContext(a: unknown, b: unknown): boolean {
  const told = (context: unknown) =>
    typeof context === 'object' && context !== null ? JSON.stringify({ ...context, generatedAt: undefined }) : null
  return told(a) !== null && told(a) === told(b)
}
