import { recordOf } from './metadata-values.ts'
import type { SmartCollectionRule } from './search-filters.ts'

/** Whether something from outside can stand as a collection's rules; none at all can. */
export function isSmartRule(value: unknown): value is SmartCollectionRule | null | undefined {
  if (value === null || value === undefined) return true
  const { types, sourceApps, entityKinds } = recordOf(value)
  const isTexts = (list: unknown) => Array.isArray(list) && list.every((entry) => typeof entry === 'string')
  return (
    typeof value === 'object' &&
    !Array.isArray(value) &&
    [types, sourceApps, entityKinds].every((list) => list === undefined || list === null || isTexts(list))
  )
}
