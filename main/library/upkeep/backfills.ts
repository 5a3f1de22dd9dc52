import { detectProvenance } from '../../../packages/shared/provenance.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { contentOf } from '../store/clip-content.ts'
import { mergeItemMetadata, storeMetadata } from '../clips/clip-updates.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { openTexts } from '../store/sensitive-texts.ts'
import { repairOnce } from '../store/repairs.ts'
import { eachClip, startPass } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

/** Finds out, for clips of older versions, what their text is and who wrote it. */
export function backfillProvenance(store: Store, onDone: () => void = () => {}): void {
  function* pass() {
    yield* repairOnce(store, 'provenance', () => addProvenance(store))
    onDone()
  }
  if (!isCrashSafeMode()) startPass(store, '[provenance]', pass())
}

function* addProvenance(store: Store): Generator<void, void> {
  addCrashBreadcrumb('search', 'provenance_backfill_start')
  let [updated, examined] = [0, 0]
  for (const row of eachClip(store, "deleted_at IS NULL AND type IN ('text', 'code', 'url')")) {
    if (row) examined++
    const metadata = row && openTexts(store, row)?.metadata
    const content = metadata && !metadata.provenance ? contentOf(store, row.id) : ''
    const title = textOf(metadata?.sourceWindowTitle) || null
    const provenance = row && content ? detectProvenance(content, row.source_app, Date.now(), title) : null
    if (row && provenance) {
      mergeItemMetadata(store, row.id, { provenance })
      updated++
    }
    yield
  }
  addCrashBreadcrumb('search', 'provenance_backfill_complete')
  if (updated > 0) console.log(`[provenance] updated ${updated} of ${examined} clips`)
}

/** Builds anew what searches read of the clips of older versions. */
export function backfillSearchContext(store: Store): void {
  if (isCrashSafeMode()) return
  startPass(
    store,
    '[search-context]',
    repairOnce(store, 'search-names', () => renewSearchColumns(store)),
  )
}

function* renewSearchColumns(store: Store): Generator<void, void> {
  addCrashBreadcrumb('search', 'search_context_backfill_start')
  for (const row of eachClip(store, 'TRUE')) {
    const clip = row && openTexts(store, row)
    if (clip) storeMetadata(store, row, clip, clip.metadata)
    yield
  }
  addCrashBreadcrumb('search', 'search_context_backfill_complete')
}
