import { lazy, Suspense, useEffect } from 'react'
import { core } from './bridge/vellumate.ts'
import { navigate, useRoute } from './ui/navigation.tsx'

/** The settings are a large screen that the overlay never draws, so they are loaded only in their own window. */
const SettingsWindow = lazy(() =>
  import('./settings/settings-window.tsx').then((module) => ({ default: module.SettingsWindow })),
)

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
