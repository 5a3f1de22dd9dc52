import { createStore, type StoreApi } from 'zustand/vanilla'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import { buildSettingsContext } from '../../../packages/shared/settings-catalogue/settings-context.ts'
import { SIGNED_OUT_STATE, type SyncState } from '../../../packages/shared/sync-records.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { beginLifetime } from './lifetime.ts'
import type { DeletionStatus, SettingsChange, SettingsModel } from './settings-model.ts'

/** How long a row says that it was saved. */
export const SAVED_TICK_MS = 1800
/** macOS does not tell when the user grants the permission. */
const ACCESSIBILITY_POLL_MS = 2500
/** A request that seemed to fail may still have reached the cloud by then. */
const DELETION_AGAIN_MS = 120_000
const DELETION_ROW = 'account.deleteAccount'

const NO_DELETION: DeletionStatus = { state: 'none', scheduledFor: null }

/** The settings model with its way to the core: `start` loads it, keeps it current, and returns how to stop. */
export function createModelStore() {
  const { platform } = core().app
  /** As the core has them. The changes that it has not answered yet lie over them, so that none is lost on screen. */
  let stored: AppSettings | null = null
  const unanswered = new Set<Partial<AppSettings>>()
  let dataFolder: string | null = null
  let invitesOpen = false
  let hasReferralCode = false

  let loading = beginLifetime()
  let ofDeletion = beginLifetime()
  let ofInviter = beginLifetime()
  let account: string | null = null
  let inviter: string | null = null
  const ticks = new Map<string, ReturnType<typeof setTimeout>>()

  const get = () => model.getState()
  const set = (change: Partial<SettingsModel>) => model.setState(change)

  /** Recomputes what follows from several sources. */
  function refresh() {
    const { sync, expansionAvailable } = get()
    const settings: AppSettings | null = stored && Object.assign({}, stored, ...unanswered)
    const ctx =
      settings && sync && expansionAvailable !== null
        ? buildSettingsContext({
            settings,
            sync,
            platform,
            hasAccounts: core().app.hasAccounts,
            expansionAvailable,
            affiliatesEnabled: invitesOpen,
            hasReferralCode,
          })
        : null
    const defaultPath = dataFolder && `${dataFolder}${platform === 'win32' ? '\\' : '/'}vellumate.db`
    set({ settings, ctx, ready: ctx !== null, dbFilePath: settings?.databasePath.trim() || defaultPath })
  }

  function applySettings(settings: AppSettings) {
    stored = settings
    refresh()
  }

  function applySync(sync: SyncState) {
    set({ sync })
    followAccount()
    refresh()
  }

  /** What belongs to one account must not outlive it. */
  function followAccount() {
    const { userId, isAdmin } = get().sync ?? SIGNED_OUT_STATE
    if (userId !== account) {
      account = userId
      setDeletionStatus(NO_DELETION)
    }
    const next = isAdmin || invitesOpen ? userId : null
    if (next === inviter) return
    inviter = next
    hasReferralCode = false
    ofInviter.end()
    ofInviter = beginLifetime()
    if (!next) return
    ofInviter.ask(core().affiliates.getMine(), (answer) => {
      hasReferralCode = answer.ok && Boolean(answer.profile?.code) && answer.enabled !== false
      refresh()
    })
  }

  /** What was asked before is out of date. */
  function setDeletionStatus(deletionStatus: DeletionStatus) {
    ofDeletion.end()
    ofDeletion = beginLifetime()
    set({ deletionStatus })
  }

  const askDeletionStatus: SettingsModel['askDeletionStatus'] = (hasFailed = false) => {
    ofDeletion.end()
    const life = beginLifetime()
    ofDeletion = life
    const askLater = () => {
      const timer = setTimeout(askDeletionStatus, DELETION_AGAIN_MS)
      life.until(() => clearTimeout(timer))
    }
    if (hasFailed) askLater()
    const failed = () => hasFailed || askLater()
    const take = (status: DeletionStatus) => {
      const { deletionStatus, status: marks } = get()
      // A request that seemed to fail has reached the cloud.
      if (status.state !== deletionStatus.state && marks[DELETION_ROW]?.state === 'error') setStatus(DELETION_ROW, null)
      set({ deletionStatus: status })
    }
    life.ask(core().account.deletionStatus(), (answer) => (answer.ok ? take(answer.status) : failed()), failed)
    return () => ofDeletion.end()
  }

  function load() {
    const { settings, sync, expansion } = core()
    loading.end()
    loading = beginLifetime()
    set({ loadError: null })
    const setExpansion = (expansionAvailable: boolean) => {
      set({ expansionAvailable })
      refresh()
    }
    loading.ask(settings.get(), applySettings, (error) =>
      set({ loadError: errorText(error, 'Settings could not be loaded.') }),
    )
    loading.ask(sync.getState(), applySync, () => {
      if (!get().sync) applySync(SIGNED_OUT_STATE)
    })
    loading.ask(expansion.available(), setExpansion, () => setExpansion(false))
    loading.until(settings.onChanged(applySettings), sync.onState(applySync))
  }

  function refreshCaptionStats() {
    core()
      .ai.captionStats()
      .then(({ ok, total, captioned, pending, failed = 0 }) => {
        if (ok) set({ captionStats: { total, captioned, pending, failed } })
      })
      .catch((error) => console.warn('[settings] the image descriptions could not be counted', error))
  }

  const setStatus: SettingsModel['setStatus'] = (itemId, next) => {
    clearTimeout(ticks.get(itemId))
    ticks.delete(itemId)
    const { [itemId]: _last, ...others } = get().status
    set({ status: next ? { ...others, [itemId]: next } : others })
    if (next?.state === 'saved') {
      ticks.set(
        itemId,
        setTimeout(() => setStatus(itemId, null), SAVED_TICK_MS),
      )
    }
  }

  async function save(itemId: string, change: SettingsChange): Promise<boolean> {
    const shown = get().settings
    if (!shown) return false
    const partial = typeof change === 'function' ? change(shown) : change
    unanswered.add(partial)
    refresh()
    const { settings } = core()
    try {
      stored = await settings.update(partial)
      setStatus(itemId, { state: 'saved', at: Date.now() })
      return true
    } catch (error) {
      stored = await settings.get().catch(() => stored)
      setStatus(itemId, { state: 'error', message: errorText(error, 'Could not save this setting.') })
      return false
    } finally {
      unanswered.delete(partial)
      refresh()
    }
  }

  const run: SettingsModel['run'] = async (itemId, action, { errorOf, tick = true } = {}) => {
    setStatus(itemId, { state: 'busy' })
    try {
      const result = await action()
      const message = errorOf?.(result)
      if (message) {
        setStatus(itemId, { state: 'error', message })
        return null
      }
      const word = typeof tick === 'string' ? tick : undefined
      setStatus(itemId, tick ? { state: 'saved', at: Date.now(), word } : null)
      return result
    } catch (error) {
      setStatus(itemId, { state: 'error', message: errorText(error, 'Something went wrong. Try again.') })
      return null
    }
  }

  const model: StoreApi<SettingsModel> = createStore<SettingsModel>()(() => ({
    ready: false,
    loadError: null,
    platform,
    settings: null,
    sync: null,
    ctx: null,
    expansionAvailable: null,
    axGranted: platform === 'darwin' ? null : true,
    updateState: null,
    captionStats: null,
    captionProgress: null,
    lastAiError: null,
    deletionStatus: NO_DELETION,
    dbFilePath: null,
    status: {},
    save,
    run,
    setStatus,
    applySettings,
    setUpdateState: (updateState) => set({ updateState }),
    setDeletionStatus,
    askDeletionStatus,
    refreshCaptionStats,
    retryLoad: load,
  }))

  function start(): () => void {
    const { updates, ai, app, permissions } = core()
    const life = beginLifetime()
    load()
    life.ask(updates.state(), (updateState) => set({ updateState }))
    life.ask(ai.lastError(), (lastAiError) => set({ lastAiError }))
    life.ask(app.getPath('userData'), (folder) => {
      dataFolder = folder
      refresh()
    })
    refreshCaptionStats()
    life.until(
      updates.onState((updateState) => set({ updateState })),
      ai.onLastError((lastAiError) => set({ lastAiError })),
      ai.onCaptionProgress((captionProgress) => {
        set({ captionProgress })
        const { state, total, remaining } = captionProgress
        if (state === 'idle' && total === 0 && remaining === 0) refreshCaptionStats()
      }),
    )
    if (platform === 'darwin') {
      const look = () => life.ask(permissions.status(), ({ accessibility }) => set({ axGranted: accessibility }))
      look()
      const timer = setInterval(look, ACCESSIBILITY_POLL_MS)
      life.until(() => clearInterval(timer))
    }
    return () => {
      for (const one of [life, loading, ofDeletion, ofInviter]) one.end()
      for (const timer of ticks.values()) clearTimeout(timer)
    }
  }

  /** Whether every account may invite others, as the launch configuration says. */
  function openInvites(open: boolean) {
    invitesOpen = open
    followAccount()
    refresh()
  }

  return { model, start, openInvites }
}
