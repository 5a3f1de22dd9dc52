import type { ItemMetadata } from '../../packages/shared/clip.ts'
import type { DeviceFacet, SourceAppFacet, WebsiteFacet } from '../../packages/shared/search-filters.ts'
import { domainFromSourceUrl } from '../../packages/shared/website-rules.ts'
import { parseMetadata } from './clip-records.ts'
import { textOf } from './metadata-values.ts'
import type { Store } from './store.ts'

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
      `WITH groups AS (
         SELECT ${column} AS value, count(*) AS count, max(updated_at) AS lastUsedAt FROM clipboard_items
         WHERE ${column} > '' GROUP BY ${column}
       )
       SELECT groups.*, newest.device_platform AS platform, newest.metadata FROM groups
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

/** The websites that the newest clips come from. */
export function getWebsiteFacets(store: Store): WebsiteFacet[] {
  const rows = store.all<{ metadata: string; updated_at: number }>(
    `SELECT metadata, updated_at FROM clipboard_items ORDER BY updated_at DESC LIMIT ${WEBSITE_ROWS}`,
  )
  const facets = new Map<string, WebsiteFacet>()
  for (const row of rows) {
    const domain = domainFromSourceUrl(textOf(parseMetadata(store, row.metadata).sourceUrl))
    if (!domain) continue
    const facet = facets.get(domain)
    if (facet) facet.count++
    else facets.set(domain, { domain, count: 1, lastUsedAt: row.updated_at })
  }
  return [...facets.values()]
}
