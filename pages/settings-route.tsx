import { lazy, Suspense, useEffect, type ComponentType } from 'react'
import { core } from './bridge/vellumate.ts'
import { navigate, useRoute } from './navigation.tsx'

const windowModules = import.meta.glob<{ SettingsWindow: ComponentType }>('./settings/settings-window.tsx')

/** The settings are a large screen that the overlay never draws, so they are loaded only in their own window. */
const SettingsWindow = lazy(async () => {
  const load = windowModules['./settings/settings-window.tsx']
  if (!load) throw new Error('The settings window is not part of this build.')
  return { default: (await load()).SettingsWindow }
})

/** In the overlay the settings are a window of their own: opens it at the same place and goes back to the shelf. */
function SettingsRedirect() {
  const { query, fragment } = useRoute()
  useEffect(() => {
    void core().settings.openWindow(`/settings${query}${fragment}`)
    void core().overlay.restoreBounds()
    navigate('/', { replace: true })
  }, [query, fragment])
  return null
}

export function SettingsPage() {
  if (core().app.windowKind !== 'settings') return <SettingsRedirect />
  return (
    <Suspense fallback={null}>
      <SettingsWindow />
    </Suspense>
  )
}
