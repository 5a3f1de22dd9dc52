/** Who tells whom: where the services of the program meet. */
import { toListItem } from '../../../packages/shared/list-item.ts'
import { shouldDropTransientPredecessor } from '../../../packages/shared/capture-policy.ts'
import type { ClipboardItem, ClipType } from '../../../packages/shared/clip.ts'
import { fetchImageAsDataUrl } from '../../capture/link-previews.ts'
import { getSettings } from '../../core/settings-store.ts'
import { imageCaptioner } from '../../library/ai/image-captioner.ts'
import { searchContextEnricher } from '../../library/ai/search-context-enricher.ts'
import { CloudPushSchedule, SOURCE_WAIT_MS } from './cloud-push-schedule.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { wireScreenshots } from './screenshot-notices.ts'
import { wireSync } from './sync-wiring.ts'

interface RecentCapture {
  id: string
  type: ClipType
  at: number
  /** Its copy made a new clip, instead of joining one that was there. */
  created: boolean
}

/** A page takes clips out of its list one by one: beyond this many, it reads the list again. */
const MAX_NAMED = 500

/** One line for each clip that is kept, written when its source is known or does not come; never with its content. */
function createCaptureLog() {
  const waiting = new Map<string, NodeJS.Timeout>()
  const forget = (id: string) => {
    clearTimeout(waiting.get(id))
    waiting.delete(id)
  }
  return {
    forget,
    note({ id, type, sourceApp }: ClipboardItem, sourceKnown: boolean) {
      forget(id)
      const write = () => {
        forget(id)
        console.log(`[clipboard] stored ${id} (${type}) from ${sourceApp ?? 'an unknown source'}`)
      }
      if (sourceKnown) write()
      else waiting.set(id, setTimeout(write, SOURCE_WAIT_MS))
    },
  }
}

/** What happens when a copy was stored, and again when its source application is known. */
export function createCaptureHandler(services: CoreServices, pushes: CloudPushSchedule, log = createCaptureLog()) {
  const { library, syncEngine, events, currentClip, tray, embeddingService, remoteCopies } = services
  let recent: RecentCapture | null = null

  function dropTransientPredecessor(next: ClipboardItem, now: number): void {
    if (!recent || recent.id === next.id) return
    const stored = library.getListItem(recent.id)
    if (!stored) return
    const { captureMode: mode } = getSettings()
    const isPassing = shouldDropTransientPredecessor({
      mode,
      previousAt: recent.at,
      now,
      previousType: recent.type,
      nextType: next.type,
      previousCreated: recent.created && stored.copyCount === 1,
      previousProtected: stored.isPinned || stored.isFavorite,
    })
    if (!isPassing) return
    pushes.forget(stored.id)
    library.deleteItem(stored.id)
    if (getSettings().cloudSyncEnabled) void syncEngine.deleteItem(stored)
    events.toOverlay('clipboard:deleted', [stored.id])
  }

  return function handleCapturedClip(clip: ClipboardItem, sourceKnown = false): void {
    log.note(clip, sourceKnown)
    const { cloudSyncEnabled } = getSettings()
    const isEcho = remoteCopies.isRemoteEcho(clip)
    const isPushed = cloudSyncEnabled && clip.type !== 'file' && !isEcho
    if (sourceKnown) {
      events.toOverlay('clipboard:updated', toListItem(clip))
      tray.refreshTrayMenu()
      embeddingService.scheduleIndex(undefined, clip.id)
      if (isPushed) pushes.scheduleSyncPush(clip)
      return
    }
    const now = Date.now()
    if (!isEcho) remoteCopies.noteLocalCopy()
    dropTransientPredecessor(clip, now)
    recent = { id: clip.id, type: clip.type, at: now, created: clip.copyCount === 1 }
    events.toOverlay('clipboard:new', toListItem(clip))
    currentClip.setCurrentClipboardId(clip.id)
    tray.refreshTrayMenu()
    embeddingService.scheduleIndex(undefined, clip.id)
    if (!isEcho) syncEngine.noteCopy(clip)
    // A copy from an application that the user excludes must not leave the device before that is known.
    if (isPushed) pushes.scheduleSyncPush(clip, { handoff: true, wait: SOURCE_WAIT_MS })
  }
}

function wireMonitor(services: CoreServices, pushes: CloudPushSchedule): void {
  const { desktop, monitor, events, syncEngine, tray, currentClip } = services
  const tellDeleted = (clips: { id: string }[]) => {
    if (clips.length === 0) return
    const ids = clips.map(({ id }) => id)
    if (ids.length > MAX_NAMED) events.toOverlay('clipboard:refresh')
    else events.toOverlay('clipboard:deleted', ids)
    tray.refreshTrayMenu()
  }
  const log = createCaptureLog()
  monitor.setOnCapture(createCaptureHandler(services, pushes, log))
  monitor.setOnSourceUnknown((id) => pushes.release(id))
  monitor.setOnStillThere((id) => currentClip.setCurrentClipboardId(id))
  monitor.setOnNotKept(() => currentClip.setCurrentClipboardId(null))
  monitor.setOnDiskFull(() =>
    desktop.dialogs.notify({
      title: 'Your disk is full',
      body: 'Vellumate stores what you copy as soon as there is space again. Until then it is lost when you quit.',
    }),
  )
  monitor.setOnCaptureStart(() => events.toOverlay('clipboard:capturing', true))
  monitor.setOnCaptureSettled(() => events.toOverlay('clipboard:capturing', false))
  monitor.setOnClipProgress(({ id, loaded, total, done, clear }) =>
    events.toOverlay('clipboard:progress', { id, loaded, total, done, clear }),
  )
  monitor.setOnRetained(tellDeleted)
  monitor.setOnRejectedCapture((clip) => {
    log.forget(clip.id)
    pushes.forget(clip.id)
    if (getSettings().cloudSyncEnabled) void syncEngine.takeBackItem(clip)
    tellDeleted([clip])
  })
  monitor.setOnItemUpdate((clip) => {
    events.toOverlay('clipboard:updated', toListItem(clip))
    if (getSettings().cloudSyncEnabled) pushes.scheduleUpdate(clip)
  })
}

/** The two queues that ask the cloud about clips, each only while the user wants it and is signed in. */
function wireAiQueues(
  { library, syncEngine, events, embeddingService }: CoreServices,
  pushes: CloudPushSchedule,
): void {
  const onUpdated = (clip: ClipboardItem) => {
    events.toOverlay('clipboard:updated', toListItem(clip))
    embeddingService.scheduleIndex(undefined, clip.id)
    if (getSettings().cloudSyncEnabled) pushes.scheduleSyncMetadataPatch(clip)
  }
  const resolveImage = async (clip: ClipboardItem) => {
    const local = library.resolveImageContent(clip)
    return local.startsWith('data:image/') ? local : syncEngine.resolveFullResImage(clip)
  }
  const hasAi = () => getSettings().aiEnabled && syncEngine.getState().userId !== null
  const mayCaption = () => hasAi() && getSettings().aiImageCaptions
  imageCaptioner.init({
    database: library,
    resolveImage,
    fetchImage: fetchImageAsDataUrl,
    onUpdated,
    canRun: mayCaption,
  })
  searchContextEnricher.init({ database: library, onUpdated, canRun: hasAi })
}

/** Connects everything that capture, library and cloud report; returns the waiting cloud writes. */
export function wireEvents(services: CoreServices): CloudPushSchedule {
  const { library, syncEngine, events, currentClip, tray } = services
  const isSyncOn = () => getSettings().cloudSyncEnabled
  const pushes = new CloudPushSchedule({ library, syncEngine, isSyncOn })
  library.setOnListItemUpdated((clip) => events.toOverlay('clipboard:updated', clip))
  wireMonitor(services, pushes)
  wireAiQueues(services, pushes)
  wireScreenshots(services)
  wireSync(services)
  currentClip.onCurrentClipboardIdChange((id) => {
    events.toOverlay('clipboard:current', id)
    // A clip that was pasted or copied once more has moved to the front.
    tray.refreshTrayMenu()
  })
  return pushes
}
