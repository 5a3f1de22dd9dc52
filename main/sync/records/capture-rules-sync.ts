import { knownTime } from '../../../packages/shared/cloud-clip-document.ts'
import { captureRulesFromPartial, type CaptureRules } from '../../../packages/shared/website-rules.ts'
import { getSettings, updateSettings } from '../../core/settings-store.ts'
import { readSharedState, type SharedChange, writeSharedState } from '../../core/shared-changes.ts'
import { type CloudDocument, SERVER_TIME } from '../../cloud/cloud.ts'
import { areRulesMeant, sealRules } from '../../crypto/readable-documents.ts'
import { keyFor } from '../documents/clip-documents.ts'
import { othersChoseUntil } from '../account/last-account.ts'
import { runningSync, type CaptureRulesSync, type SyncContext } from '../sync-context.ts'
import { waitingAccount } from '../account/waiting-account.ts'
import { mayReplace } from '../which-change-wins.ts'

const KIND = 'captureRules'

/** The account's rules that this device has followed last: the time of them, and their number where the key vouches for it. */
type Known = { rules?: number; version?: number }

function captureRulesFromSettings(): CaptureRules {
  const { websiteCaptureMode, blockedWebsites, allowedWebsites } = getSettings()
  return captureRulesFromPartial({ websiteCaptureMode, blockedWebsites, allowedWebsites })
}

/** Which websites' copies are kept, the same on all devices. */
export function createCaptureRulesSync(context: SyncContext): CaptureRulesSync {
  const stateOf = (userId: string) => readSharedState(userId, KIND)
  const save = (userId: string, known: Known, rules?: SharedChange) =>
    writeSharedState(userId, KIND, { known: { ...known }, changes: rules ? { rules } : {} })

  /** Writes this device's rules, unless another one has changed the account's later: then those come here. */
  async function push(): Promise<void> {
    const running = runningSync(context)
    if (!running) return
    const { userId, cloud } = running
    const path = `users/${userId}/config/captureRules`
    const { known, changes } = stateOf(userId)
    const change = changes.rules
    try {
      let { version = 0 } = known
      const newer = await cloud.documents.transaction(async (transaction) => {
        const there = await transaction.read(path)
        if (there && !(change && mayReplace(change, knownTime(there.fields.updatedAt)))) return there
        const rules = captureRulesFromSettings()
        const key = keyFor(context, userId)
        version = Math.max(knownTime(there?.fields.version), version) + 1
        const proof = key && sealRules(key, rules, version)
        transaction.write({ kind: 'merge', path, fields: { ...rules, version, proof, updatedAt: SERVER_TIME } })
        return null
      })
      const now = stateOf(userId)
      if (now.changes.rules?.at !== change?.at) return
      save(userId, { ...now.known, version })
      if (newer) take(userId, newer)
    } catch (error) {
      console.warn('[capture-rules] push failed', error)
    }
  }

  /** The user wants these rules on all devices, instead of the version that this one knows. */
  function pushChange(userId: string, known: Known): Promise<void> {
    save(userId, known, { at: Date.now() + context.clockBehind, over: known.rules ?? 0 })
    return push()
  }

  function take(userId: string, { fields }: CloudDocument): void {
    const at = knownTime(fields.updatedAt)
    const { known, changes } = stateOf(userId)
    if (changes.rules && mayReplace(changes.rules, at)) return void push()
    const there = captureRulesFromPartial(fields)
    const here = captureRulesFromSettings()
    const isSame = JSON.stringify(there) === JSON.stringify(here)
    const version = knownTime(fields.version)
    const key = keyFor(context, userId)
    const isMeant = !key || (version >= (known.version ?? 0) && areRulesMeant(key, there, version, fields.proof))
    // They were written before the account was encrypted, or by an older program: now they are known to be the user's.
    if (!isMeant && isSame) return void pushChange(userId, { ...known, rules: at })
    save(userId, { rules: at, version: isMeant ? version : known.version })
    // Others may come from somebody who wants a blocked website's copies.
    const blockedWebsites = [...new Set([...here.blockedWebsites, ...there.blockedWebsites])]
    const rules = isMeant ? there : { ...here, blockedWebsites }
    if (JSON.stringify(rules) === JSON.stringify(here)) return
    updateSettings({ ...rules })
    context.callbacks().captureRulesApplied(rules)
  }

  return {
    async pushCaptureRulesConfig() {
      const userId = waitingAccount(context)
      if (userId) await pushChange(userId, stateOf(userId).known)
    },
    async confirmRules() {
      const userId = waitingAccount(context)
      const { known } = stateOf(userId ?? '')
      if (userId && known.rules !== undefined) await pushChange(userId, known)
    },

    startListening: (listening) =>
      listening.cloud.documents.watchDocument(
        `users/${listening.userId}/config/captureRules`,
        ({ document, fromCache }) => {
          if (!listening.isCurrent() || fromCache) return
          if (document) return take(listening.userId, document)
          // This device gives the account its rules only when the server itself says that there have never been any, and
          // never those of another person. They vanish with the account.
          const { known, changes } = stateOf(listening.userId)
          if (changes.rules || (known.rules === undefined && othersChoseUntil() === 0)) void push()
        },
        (error) => console.warn('[capture-rules] subscribe error', error),
        { includeMetadataChanges: true },
      ),
  }
}
