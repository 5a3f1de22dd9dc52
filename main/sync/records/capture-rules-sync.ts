import { knownTime } from '../../../packages/shared/cloud-clip-document.ts'
import { captureRulesFromPartial, type CaptureRules } from '../../../packages/shared/website-rules.ts'
import { getSettings, updateSettings } from '../../core/settings-store.ts'
import { readSharedState, type SharedChange, writeSharedState } from '../../core/shared-changes.ts'
import { type CloudDocument, SERVER_TIME } from '../../cloud/cloud.ts'
import { runningSync, type CaptureRulesSync, type SyncContext } from '../sync-context.ts'
import { waitingAccount } from '../account/waiting-account.ts'
import { mayReplace } from '../which-change-wins.ts'

const KIND = 'captureRules'

function captureRulesFromSettings(): CaptureRules {
  const { websiteCaptureMode, blockedWebsites, allowedWebsites } = getSettings()
  return captureRulesFromPartial({ websiteCaptureMode, blockedWebsites, allowedWebsites })
}

/** Which websites' copies are kept, the same on all devices. */
export function createCaptureRulesSync(context: SyncContext): CaptureRulesSync {
  const stateOf = (userId: string) => readSharedState(userId, KIND)
  const save = (userId: string, known: number, rules?: SharedChange) =>
    writeSharedState(userId, KIND, { known: { rules: known }, changes: rules ? { rules } : {} })

  /** Writes this device's rules, unless another one has changed the account's later: then those come here. */
  async function push(): Promise<void> {
    const running = runningSync(context)
    if (!running) return
    const { userId, cloud } = running
    const path = `users/${userId}/config/captureRules`
    const change = stateOf(userId).changes.rules
    try {
      const newer = await cloud.documents.transaction(async (transaction) => {
        const there = await transaction.read(path)
        if (there && !(change && mayReplace(change, knownTime(there.fields.updatedAt)))) return there
        transaction.write({ kind: 'merge', path, fields: { ...captureRulesFromSettings(), updatedAt: SERVER_TIME } })
        return null
      })
      const { known, changes } = stateOf(userId)
      if (changes.rules?.at !== change?.at) return
      save(userId, known.rules ?? 0)
      if (newer) take(userId, newer)
    } catch (error) {
      console.warn('[capture-rules] push failed', error)
    }
  }

  function take(userId: string, { fields }: CloudDocument): void {
    const at = knownTime(fields.updatedAt)
    const change = stateOf(userId).changes.rules
    if (change && mayReplace(change, at)) return void push()
    save(userId, at)
    const rules = captureRulesFromPartial(fields)
    if (JSON.stringify(rules) === JSON.stringify(captureRulesFromSettings())) return
    updateSettings({ ...rules })
    context.callbacks().captureRulesApplied(rules)
  }

  return {
    async pushCaptureRulesConfig() {
      const userId = waitingAccount(context)
      if (!userId) return
      const known = stateOf(userId).known.rules ?? 0
      save(userId, known, { at: Date.now() + context.clockBehind, over: known })
      await push()
    },

    startListening: (listening) =>
      listening.cloud.documents.watchDocument(
        `users/${listening.userId}/config/captureRules`,
        ({ document, fromCache }) => {
          if (!listening.isCurrent() || fromCache) return
          // This device gives the account its rules only when the server itself says that there are none.
          if (document) take(listening.userId, document)
          else void push()
        },
        (error) => console.warn('[capture-rules] subscribe error', error),
        { includeMetadataChanges: true },
      ),
  }
}
