import { useEffect, useState } from 'react'
import { core, getVellumateAPI, reportRendererBreadcrumb } from './bridge/vellumate.ts'
import { ErrorBoundary } from './error-boundary.tsx'
import { LockedLibrary } from './locked-library.tsx'
import { NavigateListener, ShortcutResumeOnLeaveSettings, useRoute } from './ui/navigation.tsx'
import { OverlayView } from './overlay/overlay-view.tsx'
import { UpdateHost } from './overlay/updates/update-prompts.tsx'
import { PreviewListener } from './preview-listener.tsx'
import { SettingsPage } from './settings-route.tsx'
import { DeviceApprovalDialog } from './ui/device-approval-dialog.tsx'
import { GlobalToastHost } from './ui/global-toast-host.tsx'
import { applyTheme, subscribeToSystemTheme } from './ui/theme.ts'
import { TooltipHost } from './ui/tooltip.tsx'

/** Where the pages are served while they are being worked on. */
const DEV_SERVER = 'http://localhost:5173'

function MissingDesktopBridge() {
  return (
    <main className="page-notice">
      <h1>Open Vellumate in the desktop app</h1>
      <p>
        This page is the dev renderer only. Use the menu bar tray icon or press ⌘⇧V — not a browser tab at {DEV_SERVER}
      </p>
    </main>
  )
}

/** Follows the setting `theme`, and the system for as long as the setting says so. */
function useTheme() {
  // The core has the web view prefer what the setting says.
  const [mode, setMode] = useState('system')
  useEffect(() => {
    const { settings } = core()
    void settings.get().then(({ theme }) => setMode(theme))
    return settings.onChanged(({ theme }) => setMode(theme))
  }, [])
  useEffect(() => {
    applyTheme(mode)
    return subscribeToSystemTheme(() => applyTheme(mode))
  }, [mode])
}

function OverlayRoutes() {
  const { path } = useRoute()
  if (path === '/') return <OverlayView />
  return path === '/settings' ? <SettingsPage /> : null
}

function App() {
  useTheme()
  useEffect(() => reportRendererBreadcrumb({ category: 'navigation', action: 'renderer_mounted' }), [])
  const isOverlay = core().app.windowKind === 'overlay'
  return (
    <UpdateHost>
      <NavigateListener />
      {isOverlay && (
        <>
          <ShortcutResumeOnLeaveSettings />
          <PreviewListener />
        </>
      )}
      <GlobalToastHost />
      <DeviceApprovalDialog />
      <TooltipHost />
      {isOverlay ? <OverlayRoutes /> : <SettingsPage />}
    </UpdateHost>
  )
}

/** A start that waits for the library's key: there is nothing else to ask of the core yet. */
function LockedStart() {
  useTheme()
  return <LockedLibrary />
}

/** What every window mounts. */
export function Root() {
  const { path } = useRoute()
  if (!getVellumateAPI()) return <MissingDesktopBridge />
  return <ErrorBoundary>{path === '/locked' ? <LockedStart /> : <App />}</ErrorBoundary>
}
