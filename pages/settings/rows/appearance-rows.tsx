import { useEffect, useState } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { shortcutLabel } from '../../ui/shortcut-labels.ts'
import type { RowTable } from '../model/row-renderer.ts'
import { useAppSettings } from '../model/settings-model.ts'
import { ShelfSizeControl } from './shelf-size.tsx'

/** Without the icon, the keys are the way in. */
function TrayIconDetail() {
  const { showTrayIcon, globalShortcut } = useAppSettings()
  const [hasTray, setTray] = useState(true)
  useEffect(() => {
    core()
      .app.hasTray()
      .then(setTray, () => {})
  }, [])
  if (!showTrayIcon) return <p>Open Vellumate with {shortcutLabel(globalShortcut)}.</p>
  if (hasTray) return null
  return (
    <p className="text-warning">Your desktop shows tray icons only with an extension, such as AppIndicator Support.</p>
  )
}

export const appearanceRows: RowTable = {
  'appearance.trayIcon': { Detail: TrayIconDetail },
  'appearance.shelfSize': { Control: ShelfSizeControl },
}
