import { getSettings } from '../core/settings-store.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'
import type { SettingsChanges } from '../services/settings-changes.ts'

export function settingsHandlers({ library }: Pick<CoreServices, 'library'>, changes: SettingsChanges) {
  return {
    'settings:get': () => getSettings(),
    'settings:update': (_asking, partial) => changes.update(partial),
    'settings:reset': () => changes.reset(),
    'history:retentionPreview': (_asking, policy) => library.countRetentionCandidates(policy),
    'capture:blockWebsite': (_asking, domain, clipId) => changes.blockWebsiteDomain(domain, clipId),
  } satisfies Partial<RequestHandlers>
}
