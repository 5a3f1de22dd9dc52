import { getSettingItem } from '../../../packages/shared/settings-catalogue/settings-catalogue.ts'

/** What the window gives to a dialog that belongs to a setting. */
export interface SettingDialogProps {
  open: boolean
  onClose: () => void
}

/** A dialog is headed like the row that opens it. */
export function rowCopy(itemId: string): { title: string; subtitle: string } {
  const { title = '', subtitle = '' } = getSettingItem(itemId) ?? {}
  return { title, subtitle }
}
