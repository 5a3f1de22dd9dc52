import type { Desktop } from '../../../platform/desktop.ts'
import type { SecretsState } from '../../../platform/secrets.ts'
import type { Bridge } from '../../bridge/bridge-transport.ts'
import { loadRendererRoute } from '../../bridge/page-server.ts'
import { overlayConsoleLog } from '../../core/overlay-log.ts'
import { getSettings } from '../../core/settings-store.ts'
import { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { applyNativeTheme, settingsWindowBackground } from '../settings-window.ts'

const WINDOW_SIZE = { width: 480, height: 340, minWidth: 400, minHeight: 320 }
const CHECK_MS = 1000

type Starting = Pick<Desktop, 'app' | 'screen' | 'secrets' | 'windows'>

/** Opens the system's secret storage when the library needs it; false when the user gave up on that. */
export async function unlockLibrary(desktop: Starting, bridge: Pick<Bridge, 'handle'>): Promise<boolean> {
  const key = ClipboardDatabase.keyForm(getSettings().databasePath)
  if (key === 'plain') return true
  // The first key is sealed where that needs no question.
  const state = await desktop.secrets.open({ ask: key === 'sealed' })
  return key === 'none' || state === 'open' || waitForKeyring(desktop, bridge, state)
}

/** Says in a window why there are no clips, until the keyring is open, wherever the user unlocks it. */
function waitForKeyring(
  { app, screen, secrets, windows }: Starting,
  bridge: Pick<Bridge, 'handle'>,
  state: SecretsState,
): Promise<boolean> {
  overlayConsoleLog(`step: the clips are locked, since the keyring is ${state}`)
  bridge.handle('settings:get', () => getSettings())
  bridge.handle('startup:unlock', () => secrets.open({ ask: true }))
  applyNativeTheme(screen, getSettings().theme)
  const background = settingsWindowBackground('none', screen.prefersDark)
  const window = windows.create('settings', { ...WINDOW_SIZE, title: 'Vellumate', background, material: 'none' })
  const show = () => void window.show().then(() => window.focus())
  window.once('ready-to-show', show)
  const stopAnswering = app.on('second-launch', show)
  void loadRendererRoute(window, `/locked?${state}`)

  return new Promise((resolve) => {
    const check = async () => {
      if ((await secrets.open()) === 'open') void window.destroy()
      else if (!window.isDestroyed) setTimeout(() => void check(), CHECK_MS)
    }
    void check()
    window.once('page-gone', () => void window.destroy())
    window.once('closed', () => {
      stopAnswering()
      resolve(secrets.available)
    })
  })
}
