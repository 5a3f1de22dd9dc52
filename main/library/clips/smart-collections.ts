import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { clipMatchesVideoCollection } from '../../../packages/shared/clip-media.ts'
import type { SmartCollectionRule } from '../../../packages/shared/search-filters.ts'
import { isSmartRule } from '../../../packages/shared/smart-rules.ts'
import type { SqlValue, Store } from '../store/store.ts'

const filled = <Entry>(list: Entry[] | undefined | null): list is Entry[] => !!list && list.length > 0

/** A rule as conditions on the plain columns of `clipboard_items`, all of which must hold. */
export function smartConditions(rules: SmartCollectionRule): { conditions: string[]; values: SqlValue[] } {
  const conditions: string[] = []
  const values: SqlValue[] = []
  const isOneOf = (types: readonly string[]) => {
    values.push(JSON.stringify(types))
    return 'type IN (SELECT value FROM json_each(?))'
  }
  const containsOneOf = (text: string, needles: readonly string[]) => {
    values.push(...needles)
    return `(${needles.map(() => `instr(${text}, lower(?)) > 0`).join(' OR ')})`
  }
  if (rules.videoFiles) conditions.push('is_video = 1')
  else if (rules.imageFiles)
    conditions.push(`(${isOneOf(filled(rules.types) ? rules.types : ['image'])} OR (type = 'file' AND is_image = 1))`)
  else if (filled(rules.types)) conditions.push(isOneOf(rules.types))
  if (filled(rules.sourceApps)) conditions.push(containsOneOf('lower(source_app)', rules.sourceApps))
  if (filled(rules.entityKinds))
    conditions.push(
      containsOneOf(
        'entity_kinds',
        rules.entityKinds.map((kind) => `,${kind},`),
      ),
    )
  return { conditions, values }
}

/** Rules that cannot be read leave a collection without any: one damaged row must not hide all the others. */
export function parseRules(stored: string | null): SmartCollectionRule | null {
  try {
    const rules: unknown = stored ? JSON.parse(stored) : null
    return isSmartRule(rules) ? (rules ?? null) : null
  } catch {
    return null
  }
}

/** The same rule for a clip that is loaded already. */
export function matchesSmartCollectionRule(clip: ClipboardItem, rules: SmartCollectionRule): boolean {
  const { metadata } = clip
  if (rules.videoFiles) {
    if (!clipMatchesVideoCollection(clip)) return false
  } else if (rules.imageFiles) {
    const types = filled(rules.types) ? rules.types : ['image']
    if (!types.includes(clip.type) && !(clip.type === 'file' && metadata.isImageFiles)) return false
  } else if (filled(rules.types) && !rules.types.includes(clip.type)) return false
  if (filled(rules.sourceApps)) {
    const app = clip.sourceApp?.toLowerCase()
    if (!app || !rules.sourceApps.some((name) => app.includes(name.toLowerCase()))) return false
  }
  if (!filled(rules.entityKinds)) return true
  const kinds = Array.isArray(metadata.entityKinds) ? metadata.entityKinds : []
  return rules.entityKinds.some((kind) => kinds.includes(kind))
}

/** How many live clips match. */
export function countSmart(store: Store, rules: SmartCollectionRule): number {
  const { conditions, values } = smartConditions(rules)
  return store.get<{ count: number }>(
    `SELECT coalesce(sum(count), 0) AS count FROM clip_counts WHERE ${['is_live', ...conditions].join(' AND ')}`,
    ...values,
  )!.count
}
