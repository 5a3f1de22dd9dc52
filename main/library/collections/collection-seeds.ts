import { SYSTEM_COLLECTIONS, type SmartCollectionRule } from '../../../packages/shared/search-filters.ts'
import type { Store } from '../store/store.ts'

const SYSTEM = [
  [SYSTEM_COLLECTIONS.ALL, 'All Items'],
  [SYSTEM_COLLECTIONS.FAVORITES, 'Favorites'],
  [SYSTEM_COLLECTIONS.PINNED, 'Pinned'],
  [SYSTEM_COLLECTIONS.SHARED_WITH_ME, 'Shared with me'],
] as const

export const DESIGN_SOURCE_APPS = [
  'figma',
  'sketch',
  'adobe xd',
  'adobe illustrator',
  'illustrator',
  'adobe photoshop',
  'photoshop',
  'adobe indesign',
  'indesign',
  'canva',
  'framer',
  'affinity designer',
  'affinity photo',
  'affinity publisher',
  'pixelmator',
  'pixelmator pro',
  'procreate',
  'lunacy',
  'gravit designer',
  'bootstrap studio',
]

export const SMART_COLLECTION_BUILTINS: { id: string; name: string; rules: SmartCollectionRule }[] = [
  { id: SYSTEM_COLLECTIONS.PHOTOS, name: 'Photos', rules: { types: ['image'], imageFiles: true } },
  { id: SYSTEM_COLLECTIONS.VIDEOS, name: 'Videos', rules: { videoFiles: true } },
  { id: SYSTEM_COLLECTIONS.CODE, name: 'Code', rules: { types: ['code'] } },
  { id: SYSTEM_COLLECTIONS.LINKS, name: 'Links', rules: { types: ['url'] } },
  { id: SYSTEM_COLLECTIONS.FILES, name: 'Files', rules: { types: ['file'] } },
  { id: SYSTEM_COLLECTIONS.RICHTEXT, name: 'Rich Text', rules: { types: ['richtext', 'html'] } },
  { id: SYSTEM_COLLECTIONS.DESIGN, name: 'Design', rules: { sourceApps: DESIGN_SOURCE_APPS } },
  { id: SYSTEM_COLLECTIONS.COLORS, name: 'Colors', rules: { entityKinds: ['color'] } },
]

/** Run at every open: a definition that a new version changes reaches every library, what the user arranged stays. */
export function seedSystemCollections(store: Store, now = Date.now()): void {
  store.transaction(() => {
    const add = (id: string, name: string, order: number, kind: string) =>
      store.run(
        `INSERT OR IGNORE INTO collections (id, name, sort_order, is_system, kind, enabled, created_at)
         VALUES (?, ?, ?, 1, ?, 1, ?)`,
        id,
        name,
        order,
        kind,
        now,
      )
    for (const [order, [id, name]] of SYSTEM.entries()) {
      add(id, name, order, 'system')
      store.run("UPDATE collections SET kind = 'system', is_system = 1 WHERE id = ?", id)
    }
    store.run("DELETE FROM collections WHERE id = 'recent'") // Retired: the shelf itself shows what is recent.
    for (const [index, { id, name }] of SMART_COLLECTION_BUILTINS.entries())
      add(id, name, SYSTEM.length + index, 'smart')
    placeVideosAfterPhotos(store)
    for (const { id, rules } of SMART_COLLECTION_BUILTINS)
      store.run(
        "UPDATE collections SET rules = ? WHERE id = ? AND is_system = 1 AND kind = 'smart'",
        JSON.stringify(rules),
        id,
      )
  })
}

/** Videos came later than the others, at a place that was taken. */
function placeVideosAfterPhotos(store: Store): void {
  const order = (id: string) =>
    store.get<{ sort_order: number }>('SELECT sort_order FROM collections WHERE id = ?', id)?.sort_order
  const [photos, videos] = [order(SYSTEM_COLLECTIONS.PHOTOS), order(SYSTEM_COLLECTIONS.VIDEOS)]
  if (photos === undefined || videos === undefined) return
  const shared = store.get(
    'SELECT 1 FROM collections WHERE sort_order = ? AND id <> ?',
    videos,
    SYSTEM_COLLECTIONS.VIDEOS,
  )
  if (!shared) return
  store.run(
    'UPDATE collections SET sort_order = sort_order + 1 WHERE sort_order > ? AND id <> ?',
    photos,
    SYSTEM_COLLECTIONS.VIDEOS,
  )
  store.run('UPDATE collections SET sort_order = ? WHERE id = ?', photos + 1, SYSTEM_COLLECTIONS.VIDEOS)
}
