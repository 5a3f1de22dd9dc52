import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import { formatSettingsDeepLink } from '../../../packages/shared/settings-catalogue/settings-deep-links.ts'
import type { CoreServices } from '../../services/core-services.ts'
import type { ShortcutRegistration } from '../global-shortcuts.ts'

type Services = Pick<CoreServices, 'desktop' | 'pasteAutomation' | 'settingsWindow'>

const SHORTCUT_SETTING = formatSettingsDeepLink({ item: 'paste.globalShortcut' }, 'desktop')
/** Starting the program a second time opens the shelf. */
const OWN_KEY_HINT = 'put the command “vellumate” on a key in the settings of your desktop.'

/**
 * Tells the user at start about keys that another program holds, and about a missing permission. Returns how the shelf is
 * opened, for the terminal.
 */
export async function reportShortcuts(
  { desktop, pasteAutomation, settingsWindow }: Services,
  settings: AppSettings,
  { overlay, quickPaste }: ShortcutRegistration,
): Promise<string> {
  const { app, dialogs, shortcuts } = desktop
  const isMac = app.info.platform === 'darwin'
  const notify = (title: string, body: string, onClick?: () => void) => {
    if (dialogs.noticesSupported) void dialogs.notify({ title, body, onClick })
  }

  const keys = settings.globalShortcut.replace('CommandOrControl', isMac ? 'Cmd' : 'Ctrl').replace('Control', 'Ctrl')
  if (!overlay && !(await shortcuts.areLent().catch(() => true))) {
    console.warn('[startup] this desktop lends no keys to programs')
    if (!settings.hasOnboarded) notify('Vellumate is running', `To open it, ${OWN_KEY_HINT}`)
    return 'Your desktop lends no keys to programs: run npm start again to open it.'
  }
  if (overlay) console.log('[startup] global shortcut registered:', settings.globalShortcut)
  else {
    console.error('[startup] global shortcut FAILED to register:', settings.globalShortcut)
    // The first steps tell it where other keys can be picked.
    if (settings.hasOnboarded)
      notify(
        'Vellumate — shortcut unavailable',
        `${keys} is in use by another app. Click to pick a different shortcut in Settings → Paste & Shortcuts.`,
        () => void settingsWindow.openSettingsWindow(SHORTCUT_SETTING),
      )
  }

  const opening = overlay ? `${keys} opens it.` : `Another program has ${keys}: run npm start again to open it.`
  if (!settings.quickPasteEnabled) return opening
  if (quickPaste?.failed.length) console.warn('[startup] quick-paste shortcuts taken:', quickPaste.failed.join(', '))
  else if (quickPaste?.ok)
    console.log(`[startup] quick-paste shortcuts: ${settings.quickPasteAcceleratorPrefix}, ${quickPaste.ok} slots`)
  if (isMac && !app.isTrusted(false))
    notify(
      'Vellumate — enable auto-paste',
      'Click to open System Settings → Privacy & Security → Accessibility, then enable Vellumate.',
      () => void pasteAutomation.openMacAccessibilitySettings(),
    )
  return opening
}
