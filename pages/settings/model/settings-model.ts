/*
 * What the settings window's rows are built on.
 *
 * The window creates one model (`useSettingsModel`) and one navigation (`useSettingsNav`) and provides them through
 * `ModelContext` and `NavContext`; rows, panels and dialogs reach them with `useModel` and `useNav`.
 *
 * - A row's control: a component over `RowControlProps` (row-renderer.ts) in the table of its group,
 *   rows/<group>-rows.tsx. Plain switches, choices and links need no entry: generic-rows.tsx draws them
 *   from the catalogue.
 * - To change settings: `save(row.item.id, { key: value })`. A new value that depends on the old one, such as a list
 *   with one more entry: `save(row.item.id, (settings) => ({ key: [...settings.key, entry] }))`.
 * - For anything else: `run(row.item.id, () => core()..., { errorOf: failure('Could not ...') })`.
 *   Both leave the row's mark: busy, saved, or the error under the row. `RowButton` waits while the row is busy.
 * - To open a panel or a dialog: `useNav().openPanel('snippets')`, `useNav().openDialog('account.signIn')`.
 */
import { createContext, useContext, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import type { SettingsContext } from '../../../packages/shared/settings-catalogue/settings-context.ts'
import type { SyncState } from '../../../packages/shared/sync-records.ts'
import type {
  AccountDeletionStatus,
  CaptionProgress,
  IpcResult,
  LastAiError,
  UpdateState,
} from '../../../packages/shared/vellumate-api.ts'
import { useLaunchConfig } from '../../ui/launch-config.ts'
import { createModelStore } from './model-store.ts'

/** How the last change or action of a row went. */
export type RowStatus =
  { state: 'busy' } | { state: 'saved'; at: number; word?: string } | { state: 'error'; message: string }

interface CaptionStats {
  total: number
  captioned: number
  pending: number
  failed: number
}

export type DeletionStatus = Pick<AccountDeletionStatus, 'state' | 'scheduledFor'>

export type SettingsChange = Partial<AppSettings> | ((settings: AppSettings) => Partial<AppSettings>)

interface RunOptions<Result> {
  /** What the row says about a result that is a failure; null for a success. */
  errorOf?: (result: Result) => string | null
  /**
   * What the row says then, where "Done" would be misread. Off when only the result tells whether anything was done:
   * the caller then marks the row itself.
   */
  tick?: string | boolean
}

/** The state that the rows draw. A new record comes with every change; its functions stay the same. */
export interface SettingsModel {
  /** `settings`, `sync` and `ctx` are there. */
  ready: boolean
  /** Why the settings could not be loaded. */
  loadError: string | null
  /** "darwin", "win32", "linux" or "unknown". */
  platform: string
  /** With the changes that the core has not answered yet. */
  settings: AppSettings | null
  sync: SyncState | null
  ctx: SettingsContext | null
  expansionAvailable: boolean | null
  /** The Accessibility permission of macOS; true elsewhere, null until known. */
  axGranted: boolean | null
  updateState: UpdateState | null
  captionStats: CaptionStats | null
  captionProgress: CaptionProgress | null
  lastAiError: LastAiError | null
  deletionStatus: DeletionStatus
  /** The library's database file. */
  dbFilePath: string | null
  /** The marks of the rows that have one, by item id. */
  status: Readonly<Record<string, RowStatus>>

  /** Shows the change at once and stores it; returns whether the core stored it. */
  save: (itemId: string, change: SettingsChange) => Promise<boolean>
  /** Returns the action's result, or null when it failed: the row then says why. */
  run: <Result>(itemId: string, action: () => Promise<Result>, options?: RunOptions<Result>) => Promise<Result | null>
  setStatus: (itemId: string, status: RowStatus | null) => void
  /** Takes over a whole record that another request returned. */
  applySettings: (settings: AppSettings) => void
  setUpdateState: (state: UpdateState) => void
  setDeletionStatus: (status: DeletionStatus) => void
  /** Asks the cloud, and again later after a failure, its own or one of the caller's request. Returns how to stop. */
  askDeletionStatus: (hasFailed?: boolean) => () => void
  refreshCaptionStats: () => void
  retryLoad: () => void
}

/** An `errorOf` for requests that return `ok` or an error. */
export const failure =
  (fallback: string) =>
  (result: IpcResult): string | null =>
    result.ok ? null : result.error || fallback

export const ModelContext = createContext<SettingsModel | null>(null)

export function useModel(): SettingsModel {
  const model = useContext(ModelContext)
  if (!model) throw new Error('Settings rows need a ModelContext')
  return model
}

/** The settings, for rows: they are drawn only once there are some. */
export function useAppSettings(): AppSettings {
  const { settings } = useModel()
  if (!settings) throw new Error('Settings rows render only after settings load')
  return settings
}

export const useRowBusy = (itemId: string): boolean => useModel().status[itemId]?.state === 'busy'

/** The model of the settings window, which calls this once. */
export function useSettingsModel(): SettingsModel {
  const [store] = useState(createModelStore)
  const { affiliatesEnabled } = useLaunchConfig().config
  useEffect(() => store.start(), [store])
  useEffect(() => store.openInvites(affiliatesEnabled), [store, affiliatesEnabled])
  return useStore(store.model)
}
