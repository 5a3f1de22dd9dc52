import { resolveConfirmCopy, type ConfirmValues } from '../../../packages/shared/settings-catalogue/confirm-copy.ts'
import { getSettingItem } from '../../../packages/shared/settings-catalogue/settings-catalogue.ts'
import type { ConfirmRequest } from './confirm.tsx'

/** The question that the catalogue has for a setting. Asking without words is a fault: nothing may run unasked. */
export function schemaConfirm(itemId: string, values?: ConfirmValues): ConfirmRequest {
  const item = getSettingItem(itemId)
  const copy = item && resolveConfirmCopy(item, 'desktop', values)
  if (!copy) throw new Error(`No confirm words for ${itemId}`)
  return { copy, destructive: item.destructive ?? false }
}
