import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import type { DeviceFacet, SourceAppFacet, WebsiteFacet } from '../../../packages/shared/search-filters.ts'
import { parseMetadata } from './clip-records.ts'
import { metadataFacts } from './metadata-facts.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { inSlices } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

const WEBSITE_ROWS = 5000

interface Group {
  value: string
  count: number
  lastUsedAt: number
  platform: string | null
  metadata: string
}

/** Clips by one plain column, last used first, with the newest row of each group to take names and icons from. */
const groupBy = (store: Store, column: 'device_id' | 'source_app') =>
  store
    .all<Group>(
      `SELECT groups.value, groups.count, newest.updated_at AS lastUsedAt, newest.device_platform AS platform, newest.metadata
       FROM (SELECT ${column} AS value, sum(count) AS count FROM clip_counts WHERE ${column} <> '' GROUP BY 1) AS groups
       JOIN clipboard_items AS newest ON newest.rowid = (
         SELECT rowid FROM clipboard_items WHERE ${column} = groups.value ORDER BY updated_at DESC LIMIT 1
       ) ORDER BY lastUsedAt DESC`,
    )
    .map((group) => ({ ...group, metadata: parseMetadata(store, group.metadata) }))

export const getDeviceFacets = (store: Store): DeviceFacet[] =>
  groupBy(store, 'device_id').map(({ value, count, lastUsedAt, platform, metadata }) => ({
    deviceId: value,
    platform: platform || 'unknown',
    count,
    lastUsedAt,
    deviceName: textOf(metadata.deviceName) || 'Unknown device',
  }))

export const getSourceAppFacets = (store: Store): SourceAppFacet[] =>
  groupBy(store, 'source_app').map(({ value, count, lastUsedAt, metadata }) => ({
    appName: value,
    appIcon: textOrNull(metadata, 'sourceAppIcon'),
    bundleId: textOrNull(metadata, 'sourceBundleId'),
    appPath: textOrNull(metadata, 'sourceAppPath'),
    count,
    lastUsedAt,
  }))

const textOrNull = (metadata: ItemMetadata, key: string) => (typeof metadata[key] === 'string' ? metadata[key] : null)

/** As one text: thousands of small results take the engine eight times as long. */
function newestRows(store: Store): number[] {
  const { rowids } = store.get<{ rowids: string }>(`
    SELECT json_group_array(rowid) AS rowids FROM (
      SELECT rowid FROM clipboard_items INDEXED BY idx_items_updated ORDER BY updated_at DESC LIMIT ${WEBSITE_ROWS}
    )`)!
  return JSON.parse(rowids)
}

/** The websites that the newest clips come from. */
export const getWebsiteFacets = async (store: Store): Promise<WebsiteFacet[]> =>
  (await inSlices(store, findWebsites(store))) ?? []

/** Addresses are sealed: the first time each clip has to be opened. */
function* findWebsites(store: Store): Generator<void, WebsiteFacet[]> {
  const sites = new Map<string, { count: number; newest: number }>()
  for (const rowid of newestRows(store)) {
    const { domain } = metadataFacts(store, rowid)
    if (domain) sites.set(domain, { newest: rowid, ...sites.get(domain), count: (sites.get(domain)?.count ?? 0) + 1 })
    yield
  }
  const lastUse = 'SELECT updated_at AS lastUsedAt FROM clipboard_items WHERE rowid = ?'
  return [...sites].flatMap(([domain, { count, newest }]) => {
    const row = store.get<{ lastUsedAt: number }>(lastUse, newest)
    return row ? { domain, count, lastUsedAt: row.lastUsedAt } : [] // Deleted since it was counted.
  })
}
