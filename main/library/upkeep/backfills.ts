import { detectProvenance } from '../../../packages/shared/provenance.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { contentOf } from '../store/clip-content.ts'
import { contextualMetadata, mergeItemMetadata, storeMetadata } from '../clips/clip-updates.ts'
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

/**
 * Gives clips of older versions a search context. Then hands every clip that has text to `onEnrich`, which knows those
 * that an AI has described already.
 */
export function backfillSearchContext(store: Store, onEnrich?: (id: string) => void): void {
  function* pass() {
    yield* repairOnce(store, 'search-context', () => addContexts(store))
    if (onEnrich) yield* eachTextClip(store, onEnrich)
  }
  if (!isCrashSafeMode()) startPass(store, '[search-context]', pass())
}

function* addContexts(store: Store): Generator<void, void> {
  addCrashBreadcrumb('search', 'search_context_backfill_start')
  let [updated, examined] = [0, 0]
  for (const row of eachClip(store, 'deleted_at IS NULL')) {
    if (row) examined++
    const clip = row && openTexts(store, row)
    if (clip && contextualMetadata(row, clip, clip.metadata) !== clip.metadata) {
      storeMetadata(store, row, clip, clip.metadata)
      updated++
    }
    yield
  }
  addCrashBreadcrumb('search', 'search_context_backfill_complete')
  if (updated > 0) console.log(`[search-context] updated ${updated} of ${examined} clips`)
}

const PAGE = 1000

function* eachTextClip(store: Store, onEnrich: (id: string) => void): Generator<void, void> {
  for (let last = ''; ;) {
    const page = store.all<{ id: string; isText: number }>(
      `SELECT id, type <> 'image' AND deleted_at IS NULL AS isText FROM clipboard_items
       WHERE id > ? ORDER BY id LIMIT ${PAGE}`,
      last,
    )
    for (const { id, isText } of page) if (isText) onEnrich(id)
    if (page.length < PAGE) return
    last = page.at(-1)!.id
    yield
  }
}
