import { createContext, useContext } from 'react'
import type { UpdateState } from '../../packages/shared/vellumate-api.ts'
import type { UpdatePreviewMode } from '../store/app-store.ts'

type MaybeState = UpdateState | null | undefined

const UPDATE_DISMISS_KEY = 'vellumate.updateBadge.dismissedVersion'

export function readDismissedUpdateVersion(): string | null {
  try {
    return localStorage.getItem(UPDATE_DISMISS_KEY)
  } catch {
    return null
  }
}

export function writeDismissedUpdateVersion(version: string) {
  try {
    localStorage.setItem(UPDATE_DISMISS_KEY, version)
  } catch {
    // Then the notice shows once more after a restart.
  }
}

export const isPendingUpdate = (state: MaybeState) =>
  !!state?.updateAvailable && !!state.latestVersion && state.latestVersion !== state.currentVersion

export const isDownloadedUpdate = (state: MaybeState) => isPendingUpdate(state) && !!state?.downloaded

export const isUpdatePopupDismissed = (state: MaybeState, dismissed = readDismissedUpdateVersion()) =>
  !!state?.latestVersion && state.latestVersion === dismissed

export const shouldAutoShowUpdatePopup = (state: MaybeState, dismissed = readDismissedUpdateVersion()) =>
  isDownloadedUpdate(state) && !isUpdatePopupDismissed(state, dismissed)

/** The notice opens by itself once a version for the life of a page. */
export const shouldOpenAutoUpdatePopup = (
  auto: boolean,
  lastAutoShownVersion: string | null,
  latestVersion: string | null | undefined,
) => auto && !!latestVersion && latestVersion !== lastAutoShownVersion

export const shouldShowDownloadingBanner = (state: MaybeState) =>
  isPendingUpdate(state) && !state?.downloaded && !state?.downloadFailed

export const formatDownloadProgress = (state: MaybeState) =>
  typeof state?.downloadProgress === 'number' ? `${state.downloadProgress}%` : null

const withProgress = (text: string, state: MaybeState) =>
  [text, formatDownloadProgress(state)].filter((part) => part !== null).join(' ')

export const formatDownloadingLabel = (state: MaybeState) =>
  state?.downloadFailed
    ? `Vellumate ${state.latestVersion || 'update'} could not be downloaded`
    : withProgress(`Downloading Vellumate ${state?.latestVersion || 'update'}…`, state)

export const getUpdatePendingActionLabel = (state: MaybeState) =>
  state?.downloadFailed ? 'Try again' : withProgress('Downloading…', state)

export const getUpdateApplyLabel = (state: MaybeState) =>
  state?.canBackgroundUpdate ? 'Restart & update' : 'Open installer'

/** Where the update stands, in one sentence for the settings. */
export function formatUpdateStatusDetail(state: MaybeState, currentVersion: string): string {
  if (!state?.updateAvailable) {
    if (state?.refusedVersion)
      return `Version ${state.refusedVersion} could not be verified, so it was not installed. You're still on v${currentVersion}.`
    return `You're on v${currentVersion}${state?.latestVersion ? ' — up to date' : ''}.`
  }
  const latest = state.latestVersion || 'update'
  const device = state.platformLabel || 'device'
  if (state.downloaded) {
    return state.canBackgroundUpdate
      ? `Version ${latest} is downloaded — restart to install in Vellumate.`
      : `Version ${latest} is downloaded — open the installer to finish updating.`
  }
  if (state.downloading) return withProgress(`Downloading version ${latest} for your ${device}…`, state)
  if (state.downloadFailed) return `Version ${latest} could not be downloaded. Vellumate will try again.`
  return `Version ${latest} is available for your ${device} — you're on ${currentVersion}.`
}

export interface UpdateUI {
  updateState: UpdateState | null
  /** A downloaded update can be applied. */
  updateReady: boolean
  updateDismissed: boolean
  updatePreviewActive: boolean
  updatePreviewMode: UpdatePreviewMode | null
  openPrompt: () => void
  exitUpdatePreview: () => void
}

/** What the update host of a window tells every update notice in it. */
export const UpdateUIContext = createContext<UpdateUI>({
  updateState: null,
  updateReady: false,
  updateDismissed: false,
  updatePreviewActive: false,
  updatePreviewMode: null,
  openPrompt: () => {},
  exitUpdatePreview: () => {},
})

export const useUpdateUI = () => useContext(UpdateUIContext)
