import { useEffect } from 'react'
import { core } from '../bridge/vellumate.ts'
import { ConfirmProvider } from './dialogs/confirm.tsx'
import { SettingsDialogHost } from './settings-dialog-host.tsx'
import { SettingsLayout } from './settings-layout.tsx'
import { ModelContext, useSettingsModel } from './model/settings-model.ts'
import { NavContext, useSettingsNav } from './model/settings-navigation.ts'

/** The whole page of the settings window. */
export function SettingsWindow() {
  const model = useSettingsModel()
  const nav = useSettingsNav(model.ctx)
  useEffect(() => {
    document.title = 'Vellumate Settings'
    // A page that was reloaded while it recorded a shortcut has left them all resting.
    void core().shortcuts.resume()
  }, [])
  return (
    <ModelContext value={model}>
      <NavContext value={nav}>
        <ConfirmProvider>
          <SettingsLayout />
          <SettingsDialogHost />
        </ConfirmProvider>
      </NavContext>
    </ModelContext>
  )
}
