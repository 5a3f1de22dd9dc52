import { shortcutLabel } from '../../ui/shortcut-labels.ts'
import type { RowTable } from '../model/row-renderer.ts'
import { useAppSettings } from '../model/settings-model.ts'
import { ShelfSizeControl } from './shelf-size.tsx'

/** Without the icon, the keys are the way in. */
function TrayIconDetail() {
  const { showTrayIcon, globalShortcut } = useAppSettings()
  return showTrayIcon ? null : <p>Open Vellumate with {shortcutLabel(globalShortcut)}.</p>
}

export const appearanceRows: RowTable = {
  'appearance.trayIcon': { Detail: TrayIconDetail },
  'appearance.shelfSize': { Control: ShelfSizeControl },
}
