import { resolveConfirmCopy } from '../../packages/shared/settings-catalogue/confirm-copy.ts'
import { getSettingItem } from '../../packages/shared/settings-catalogue/settings-catalogue.ts'
import type { AiSwitch } from '../../packages/shared/vellumate-api.ts'
import { getSettings } from '../core/settings-store.ts'
import { followLoginItem } from '../services/open-at-login.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'
import type { SettingsChanges } from '../services/settings-changes.ts'

const AI_SWITCHES: Readonly<Record<AiSwitch, string>> = { aiEnabled: 'ai.actions', aiImageCaptions: 'ai.imageCaptions' }

type SettingsServices = Pick<CoreServices, 'library' | 'desktop' | 'overlay'>

export function settingsHandlers({ library, desktop, overlay }: SettingsServices, changes: SettingsChanges) {
  async function isAgreed(what: AiSwitch): Promise<boolean> {
    const words = resolveConfirmCopy(getSettingItem(AI_SWITCHES[what])!, 'desktop')!
    const { title, body, cancelLabel, confirmLabel } = words
    const question = {
      type: 'question',
      title: 'Vellumate',
      message: title,
      detail: body,
      default: 0,
      cancel: 0,
    } as const
    const buttons = [cancelLabel, confirmLabel]
    return (await desktop.dialogs.messageBox({ ...question, buttons }, overlay.getOverlayWindow() ?? undefined)) === 1
  }

  return {
    'settings:get': async (asking) => {
      if (asking.kind === 'settings')
        await followLoginItem(desktop).catch((error) => console.warn('[startup] the log-in item stays unknown:', error))
      return getSettings()
    },
    'settings:update': (_asking, partial) => changes.update(partial),
    'ai:turnOn': async (_asking, what) =>
      !getSettings()[what] && (await isAgreed(what))
        ? changes.update({ aiEnabled: true, [what]: true })
        : getSettings(),
    'settings:reset': () => changes.reset(),
    'history:retentionPreview': (_asking, policy) => library.countRetentionCandidates(policy),
    'capture:blockWebsite': (_asking, domain, clipId) => changes.blockWebsiteDomain(domain, clipId),
  } satisfies Partial<RequestHandlers>
}
