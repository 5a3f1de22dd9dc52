import { APP_VERSION } from '../../packages/shared/app-constants.ts'
import type { UpdateState } from '../../packages/shared/vellumate-api.ts'
import { core } from '../bridge/vellumate.ts'
import type { Navigate } from './navigation.tsx'
import { useAppStore, type UpdatePreviewMode } from '../store/app-store.ts'

/** The next patch version; a part that is no number counts as 0. */
export function previewUpdateVersion(version: string = APP_VERSION): string {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map((part) => Number.parseInt(part, 10) || 0)
  return `${major}.${minor}.${patch + 1}`
}

/** A made-up update for looking at the update screens. */
export function buildPreviewUpdateState(
  mode: UpdatePreviewMode,
  currentVersion: string,
  previewVersion = previewUpdateVersion(currentVersion),
  platformLabel = 'Mac',
): UpdateState {
  const downloading = mode === 'downloading'
  return {
    latestVersion: previewVersion,
    currentVersion,
    updateAvailable: true,
    downloadUrl: null,
    notes: null,
    checkedAt: Date.now(),
    checkFailed: false,
    downloaded: !downloading,
    downloading,
    downloadFailed: false,
    downloadProgress: downloading ? 42 : null,
    refusedVersion: null,
    canBackgroundUpdate: true,
    platformLabel,
  }
}

export async function openOverlayForPreview(navigate?: Navigate) {
  navigate?.('/')
  await core().overlay.show()
}

export async function startUpdatePreview(mode: UpdatePreviewMode, navigate?: Navigate) {
  const state = await core()
    .updates.state()
    .catch(() => null)
  const version = previewUpdateVersion(state?.currentVersion ?? APP_VERSION)
  useAppStore.getState().startUpdatePreview(mode, version)
  await openOverlayForPreview(navigate)
}
