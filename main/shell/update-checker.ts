import { rm } from 'node:fs/promises'
import { APP_VERSION } from '../../packages/shared/app-constants.ts'
import { compareVersions } from '../../packages/shared/compare-versions.ts'
import { platformDisplayName } from '../../packages/shared/device-filters.ts'
import type { UpdateState } from '../../packages/shared/vellumate-api.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { UPDATE_FEED_URL, UPDATE_MANIFEST_URL } from '../core/configuration.ts'
import { getSettings } from '../core/settings-store.ts'
import { downloadInstaller, fetchManifest } from './update-manifest.ts'

const STARTUP_CHECK_DELAY_MS = 2000
const CHECK_INTERVAL_MS = 15 * 60_000
const MIN_AUTOMATIC_CHECK_GAP_MS = 60_000
const MAC_INSTALLER_QUIT_DELAY_MS = 1500

interface UpdateCheckerDeps {
  desktop: Pick<Desktop, 'app' | 'dialogs' | 'updater'>
  feed?: string | null
  manifest?: string | null
}

export type UpdateChecker = ReturnType<typeof createUpdateChecker>

/** Keeps the program current: by the system's updater where there is one, else by a manifest and an installer. */
export function createUpdateChecker({
  desktop,
  feed = UPDATE_FEED_URL,
  manifest = UPDATE_MANIFEST_URL,
}: UpdateCheckerDeps) {
  const { app, dialogs, updater } = desktop
  const { platform, isPackaged } = app.info
  const listeners = new Set<(state: UpdateState) => void>()
  let state: UpdateState = {
    latestVersion: null,
    currentVersion: APP_VERSION,
    updateAvailable: false,
    downloadUrl: null,
    notes: null,
    checkedAt: null,
    checkFailed: false,
    downloaded: false,
    downloading: false,
    downloadFailed: false,
    downloadProgress: null,
    refusedVersion: null,
    canBackgroundUpdate: false,
    platformLabel: platformDisplayName(platform),
  }
  /** The system's updater serves; its first error hands over to the manifest. */
  let isSystemActive = false
  let isSubscribed = false
  let installer: { path: string; version: string } | null = null
  let download: Promise<void> | null = null
  let isChecking = false
  let lastAutomaticCheckAt = 0
  let interval: NodeJS.Timeout | undefined

  function change(changes: Partial<UpdateState>): void {
    state = { ...state, ...changes }
    for (const listener of listeners) listener({ ...state })
  }

  const progressed = (percent: number | null) =>
    change({
      downloading: true,
      downloadProgress: percent === null ? null : Math.min(100, Math.max(0, Math.round(percent))),
    })

  function notify(title: string, body: string, onClick?: () => void): void {
    if (dialogs.noticesSupported) void dialogs.notify({ title, body, onClick })
  }

  /** An update that the system's updater has ready stays installable, whatever a later check answers. */
  const isReadyInSystem = () => state.downloaded && installer === null

  function subscribe(): void {
    if (isSubscribed) return
    isSubscribed = true
    updater.on('available', ({ version, notes }) => {
      const notesNow = notes ?? state.notes
      change({
        latestVersion: version,
        updateAvailable: true,
        notes: notesNow,
        checkedAt: Date.now(),
        canBackgroundUpdate: true,
      })
      void startDownload()
    })
    updater.on('none', ({ version }) =>
      change({
        latestVersion: version,
        updateAvailable: false,
        downloaded: false,
        downloading: false,
        downloadProgress: null,
        checkedAt: Date.now(),
      }),
    )
    updater.on('progress', ({ percent }) => progressed(Number.isFinite(percent) ? percent : null))
    updater.on('downloaded', ({ version }) => {
      installer = null
      change({
        latestVersion: version,
        updateAvailable: true,
        downloaded: true,
        downloading: false,
        downloadProgress: null,
        checkedAt: Date.now(),
        canBackgroundUpdate: true,
      })
      notify(
        'Vellumate update ready',
        `Version ${version} is ready — restart to install.`,
        () => void updater.quitAndInstall(),
      )
    })
    updater.on('error', (error) => {
      console.warn('[updates] the system updater failed:', error.message)
      giveUpSystem()
      void manifestCheck(false)
    })
  }

  function giveUpSystem(): void {
    isSystemActive = false
    change({ downloading: false, downloadProgress: null, canBackgroundUpdate: isReadyInSystem() })
  }

  async function setUpSystem(): Promise<boolean> {
    if (!isPackaged || !feed || process.env.VELLUMATE_DISABLE_AUTOUPDATE) return false
    try {
      subscribe()
      return await updater.configure({ feed, autoDownload: true, installOnQuit: true })
    } catch (error) {
      console.warn('[updates] no system updater:', (error as Error).message)
      return false
    }
  }

  async function manifestCheck(manual: boolean): Promise<void> {
    try {
      if (!manifest) throw new Error('no update address is configured')
      const { version, downloadUrl, notes } = await fetchManifest(manifest, platform)
      // What was refused once is fetched again only when the user asks.
      const refusedVersion = manual || version !== state.refusedVersion ? null : version
      const isNewer = compareVersions(version, APP_VERSION) > 0 && !refusedVersion
      const isReady = isReadyInSystem()
      // A downloaded installer belongs to its version.
      if (installer?.version !== version) installer = null
      change({
        latestVersion: version,
        updateAvailable: isNewer || isReady,
        downloadUrl,
        notes,
        refusedVersion,
        checkedAt: Date.now(),
        canBackgroundUpdate: isReady,
        downloaded: isReady || installer !== null,
      })
      if (isNewer) void startDownload()
      else if (manual && !isReady) notify('Vellumate', "You're up to date.")
    } catch (error) {
      state = { ...state, checkedAt: Date.now(), checkFailed: true }
      if (manual) notify('Vellumate', 'Could not check for updates right now.')
      // Every quarter of an hour the same line about a program without an update address helps nobody.
      if (manifest || manual) console.error('[updates] check failed:', (error as Error).message)
    }
  }

  async function bySystem(): Promise<void> {
    change({ downloading: true })
    await updater.download()
  }

  async function byManifest(): Promise<void> {
    while (state.updateAvailable && state.downloadUrl) {
      const { downloadUrl, latestVersion } = state
      const version = latestVersion ?? ''
      change({ downloading: true, downloadProgress: null })
      const path = await downloadInstaller(downloadUrl, version, platform, progressed)
      const isOurs = await updater.verifyInstaller(path, APP_VERSION)
      // Another version may have been announced while this one arrived.
      if (latestVersion !== state.latestVersion) continue
      if (!isOurs) return refuse({ path, version })
      installer = { path, version }
      return change({ downloaded: true, downloading: false, downloadProgress: null })
    }
    change({ downloading: false, downloadProgress: null })
  }

  /** An installer that we have not signed as a newer version is no update. */
  async function refuse({ path, version }: { path: string; version: string }): Promise<void> {
    console.error('[updates] the installer is not signed by us as a newer version and was deleted')
    notify('Vellumate', `The update to version ${version} could not be verified and was not installed.`)
    installer = null
    change({
      updateAvailable: false,
      downloaded: false,
      downloading: false,
      downloadProgress: null,
      refusedVersion: version,
    })
    await rm(path, { force: true })
  }

  /** One download at a time; later calls wait for the same one. */
  function startDownload(): Promise<void> {
    if (download) return download
    const { downloaded, updateAvailable, downloadUrl } = state
    if (downloaded || !updateAvailable || !(isSystemActive || downloadUrl)) return Promise.resolve()
    change({ downloadFailed: false })
    download = (isSystemActive ? bySystem() : byManifest())
      .catch((error: Error) => {
        change({ downloading: false, downloadFailed: true, downloadProgress: null })
        console.error('[updates] download failed:', error.message)
      })
      .finally(() => {
        download = null
      })
    return download
  }

  async function check(manual: boolean): Promise<void> {
    state = { ...state, checkFailed: false }
    if (isSystemActive) {
      try {
        await updater.check()
        if (manual && !state.updateAvailable) notify('Vellumate', "You're up to date.")
        return
      } catch (error) {
        console.warn('[updates] the system updater could not check:', (error as Error).message)
        giveUpSystem()
      }
    }
    await manifestCheck(manual)
  }

  async function checkForUpdates(manual = false): Promise<UpdateState> {
    if (manual) await check(true)
    else if (!isChecking && Date.now() - lastAutomaticCheckAt >= MIN_AUTOMATIC_CHECK_GAP_MS) {
      isChecking = true
      lastAutomaticCheckAt = Date.now()
      await check(false).finally(() => {
        isChecking = false
      })
    }
    return { ...state }
  }

  /** Unless the user has turned that off meanwhile. */
  function requestBackgroundUpdateCheck(): void {
    if (getSettings().checkForUpdatesAutomatically) void checkForUpdates()
  }

  async function openInstaller(downloaded: { path: string; version: string }): Promise<void> {
    const { path } = downloaded
    // It may have lain there for weeks.
    if (!(await updater.verifyInstaller(path, APP_VERSION))) return refuse(downloaded)
    const failure = await dialogs.openPath(path)
    if (failure) {
      // Many Linux desktops have no program for it: there the user starts it, or puts it in the old one's place.
      console.error('[updates] the installer could not be opened:', failure)
      void dialogs.reveal(path)
    } else if (platform === 'darwin') setTimeout(() => app.quit(), MAC_INSTALLER_QUIT_DELAY_MS)
  }

  return {
    startUpdateChecker() {
      void setUpSystem().then((isActive) => {
        isSystemActive = isActive
        change({ canBackgroundUpdate: isActive || isReadyInSystem() })
      })
      setTimeout(requestBackgroundUpdateCheck, STARTUP_CHECK_DELAY_MS)
      clearInterval(interval)
      interval = setInterval(requestBackgroundUpdateCheck, CHECK_INTERVAL_MS)
    },
    stopUpdateChecker: () => clearInterval(interval),
    checkForUpdates,
    requestBackgroundUpdateCheck,
    async applyUpdate() {
      if (!state.downloaded) await startDownload()
      if (!state.downloaded) return
      if (installer) await openInstaller(installer)
      else await updater.quitAndInstall()
    },
    getUpdateState: (): UpdateState => ({ ...state }),
    onUpdateState(listener: (state: UpdateState) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
