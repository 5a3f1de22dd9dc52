/** What pages ask of the system and of the program's small services. */
import { safeExternalUrl } from '../../packages/shared/external-urls.ts'
import { folderPath } from '../../platform/folders.ts'
import { addCrashBreadcrumb, recordError } from '../core/crash-reporting.ts'
import { updateSettings } from '../core/settings-store.ts'
import type { CoreServices } from '../services/core-services.ts'
import { attempt } from './attempt.ts'
import * as backend from './backend-requests.ts'
import type { MessageHandlers, RequestHandlers } from './bridge-transport.ts'
import { setOpenAtLogin } from '../services/open-at-login.ts'

/** Where a page may say that it left a trace. */
const BREADCRUMB_CATEGORIES: readonly string[] = [
  'app',
  'window',
  'sync',
  'database',
  'update',
  'search',
  'ai',
  'capture',
  'navigation',
  'system',
]

type AppServices = Pick<CoreServices, 'desktop' | 'clipboard' | 'expansion' | 'pasteAutomation'>

export function appHandlers({ desktop, clipboard, expansion, pasteAutomation }: AppServices) {
  const { app, dialogs } = desktop
  const isMac = app.info.platform === 'darwin'

  async function openLink(link: unknown): Promise<void> {
    const url = safeExternalUrl(link)
    if (url) await dialogs.openExternal(url)
  }

  const requests = {
    'expansion:available': () => expansion.isTextExpansionAvailable(),
    'permissions:status': () => ({ accessibility: !isMac || app.isTrusted(false) }),
    'permissions:requestAccessibility': () => !isMac || pasteAutomation.requestMacAccessibilityPermission(),
    'startup:set': async (_asking, enabled) => updateSettings({ runOnStartup: await setOpenAtLogin(desktop, enabled) }),
    'startup:unlock': () => desktop.secrets.open({ ask: true }),
    'shell:openExternal': (_asking, url) => openLink(url),
    'shell:showItemInFolder': async (_asking, path: unknown) => {
      if (typeof path !== 'string' || !path) return false
      await dialogs.reveal(path)
      return true
    },
    'app:hasTray': () => desktop.menus.hasTray(),
    'app:getPath': (_asking, name) => folderPath(name),

    'feedback:create': (_asking, input) => backend.createFeedback(input),
    'feedback:submitCapture': (_asking, input) => backend.submitFeedbackCapture(app.info, input),
    'launch:getConfig': () => backend.getLaunchConfig(),
    'affiliates:getMine': () => attempt('Could not load referral link', backend.getMyAffiliate),
    'affiliates:recordSignup': (_asking, displayName) =>
      attempt('Signup record failed', () => backend.recordDesktopSignup(displayName)),
    'affiliates:share': async (_asking, text: unknown) => {
      const body = encodeURIComponent(typeof text === 'string' ? text : '')
      await openLink(`mailto:?subject=${encodeURIComponent('Try Vellumate')}&body=${body}`)
      return { ok: true }
    },
    'affiliates:copy': async (_asking, text: unknown) => {
      if (typeof text === 'string' && text) await clipboard.runExclusively(() => clipboard.port.write({ text }))
      return { ok: true }
    },
    'onboarding:save': (_asking, answers) => {
      void backend.saveOnboardingAnswers(answers)
      return { ok: true }
    },
  } satisfies Partial<RequestHandlers>

  const messages = {
    'diagnostics:rendererError': (_asking, { message, stack, source, fatal }) => {
      const error = new Error(message.slice(0, 2000))
      if (stack !== undefined) error.stack = stack.slice(0, 12_000)
      const scope = source === 'unhandledrejection' ? 'renderer-unhandled-rejection' : 'renderer-error'
      recordError(scope, error, { fatal: fatal === true, process: 'desktop-renderer' })
    },
    'diagnostics:breadcrumb': (_asking, { category, action, detail }) => {
      if (BREADCRUMB_CATEGORIES.includes(category)) addCrashBreadcrumb(category, action, detail)
    },
  } satisfies Partial<MessageHandlers>
  return { requests, messages }
}
