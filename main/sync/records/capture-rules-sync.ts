import { knownTime } from '../../../packages/shared/cloud-clip-document.ts'
import { captureRulesFromPartial, type CaptureRules } from '../../../packages/shared/website-rules.ts'
import { getSettings, updateSettings } from '../../core/settings-store.ts'
import { readSharedState, writeSharedState } from '../../core/shared-changes.ts'
import { SERVER_TIME, type DocumentSnapshot } from '../../cloud/cloud.ts'
import { runningSync, type CaptureRulesSync, type SyncContext } from '../sync-context.ts'
import { waitingAccount } from '../account/waiting-account.ts'

const KIND = 'captureRules'

function captureRulesFromSettings(): CaptureRules {
  const { websiteCaptureMode, blockedWebsites, allowedWebsites } = getSettings()
  return captureRulesFromPartial({ websiteCaptureMode, blockedWebsites, allowedWebsites })
}

/** Which websites' copies are kept, the same on all devices. */
export function createCaptureRulesSync(context: SyncContext): CaptureRulesSync {
  /** When the user changed the rules here without their having reached the account; 0 when they have. */
  const changedAt = (userId: string) => readSharedState(userId, KIND).changes.rules?.at ?? 0
  const noteChange = (userId: string, at: number) =>
    writeSharedState(userId, KIND, { known: [], changes: at ? { rules: { at } } : {} })

  async function push(): Promise<void> {
    const running = runningSync(context)
    if (!running) return
    const { userId, cloud } = running
    const at = changedAt(userId)
    try {
      const fields = { ...captureRulesFromSettings(), updatedAt: SERVER_TIME }
      await cloud.documents.merge(`users/${userId}/config/captureRules`, fields)
      if (changedAt(userId) === at) noteChange(userId, 0)
    } catch (error) {
      console.warn('[capture-rules] push failed', error)
    }
  }

  function apply(rules: CaptureRules): void {
    updateSettings({ ...rules })
    context.callbacks().captureRulesApplied(rules)
  }

  function take(userId: string, { document, fromCache, hasPendingWrites }: DocumentSnapshot): void {
    if (hasPendingWrites) return
    // This device gives the account its rules only when the server itself says that there are none.
    if (!document) return fromCache ? undefined : void push()
    const changed = changedAt(userId)
    if (changed > knownTime(document.fields.updatedAt)) return void push()
    if (changed) noteChange(userId, 0)
    const rules = captureRulesFromPartial(document.fields)
    if (JSON.stringify(rules) !== JSON.stringify(captureRulesFromSettings())) apply(rules)
  }

  return {
    async pushCaptureRulesConfig() {
      const userId = waitingAccount(context)
      if (!userId) return
      noteChange(userId, Date.now())
      await push()
    },

    startListening: (listening) =>
      listening.cloud.documents.watchDocument(
        `users/${listening.userId}/config/captureRules`,
        (snapshot) => {
          if (listening.isCurrent()) take(listening.userId, snapshot)
        },
        (error) => console.warn('[capture-rules] subscribe error', error),
        { includeMetadataChanges: true },
      ),
  }
}
