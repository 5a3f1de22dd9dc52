import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import type { DeviceFacet, SourceAppFacet, WebsiteFacet } from '../../../packages/shared/search-filters.ts'
import { parseMetadata } from './clip-records.ts'
import { metadataFacts } from './metadata-facts.ts'
import { textOf } from './metadata-values.ts'
import { startPass } from '../store/slices.ts'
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
export function getWebsiteFacets(store: Store): WebsiteFacet[] {
  const clips = new Map<string, number[]>()
  for (const rowid of newestRows(store)) {
    const { domain } = metadataFacts(store, rowid)
    if (!domain) continue
    const known = clips.get(domain)
    if (known) known.push(rowid)
    else clips.set(domain, [rowid])
  }
  const newest = 'SELECT updated_at AS lastUsedAt FROM clipboard_items WHERE rowid = ?'
  return [...clips].map(([domain, rowids]) => ({
    domain,
    count: rowids.length,
    lastUsedAt: store.get<{ lastUsedAt: number }>(newest, rowids[0]!)!.lastUsedAt,
  }))
}

/** Reads beforehand what the website facets need, so that the first to ask does not wait. */
export function learnWebsites(store: Store): void {
  startPass(store, '[facets]', learn(store))
}

function* learn(store: Store) {
  for (const rowid of newestRows(store)) {
    metadataFacts(store, rowid)
    yield
  }
}
