import type { ComponentType } from 'react'
import type { ResolvedSetting } from '../../../packages/shared/settings-catalogue/resolve-settings.ts'
import { getSettingItem } from '../../../packages/shared/settings-catalogue/settings-catalogue.ts'

export interface RowControlProps {
  row: ResolvedSetting
  /** Page ids of the row's title and subtitle, which name and describe the control. */
  labelId: string
  descId: string
  disabled: boolean
}

/** What a row holds besides its words. */
export interface RowRenderer {
  Control: ComponentType<RowControlProps>
  /** Stands under the subtitle; it may draw nothing. */
  Detail?: ComponentType<RowControlProps>
  /** "stacked" puts the control under the words instead of beside them. */
  layout?: 'inline' | 'stacked'
}

/** What the rows of a group have beyond a plain switch, choice or link, by item id. */
export type RowTable = Readonly<Record<string, Partial<RowRenderer>>>

/** The row's element; its title and its subtitle are `-title` and `-desc` behind that. */
export const rowDomId = (itemId: string) => `setting-${getSettingItem(itemId)?.deepLink ?? itemId.replaceAll('.', '-')}`
