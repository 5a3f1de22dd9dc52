import { shortcutLabel } from '../../ui/shortcut-labels.ts'
import { segmentedRow, toggleRow } from '../controls/generic-rows.tsx'
import type { RowTable } from '../model/row-renderer.ts'
import { useAppSettings } from '../model/settings-model.ts'
import { ShelfSizeControl } from './shelf-size.tsx'

/** Without the icon, the keys are the way in. */
function TrayIconDetail() {
  const { showTrayIcon, globalShortcut } = useAppSettings()
  return showTrayIcon ? null : <p>Open Vellumate with {shortcutLabel(globalShortcut)}.</p>
}

export const appearanceRows: RowTable = {
  'appearance.theme': segmentedRow('theme'),
  'appearance.cardSize': segmentedRow('cardSize', { fallback: 'large' }),
  'appearance.trayIcon': { ...toggleRow('showTrayIcon'), Detail: TrayIconDetail },
  'appearance.shelfLayout': segmentedRow('shelfLayout'),
  'appearance.shelfSide': segmentedRow('shelfSide'),
  'appearance.shelfSize': { Control: ShelfSizeControl },
}
