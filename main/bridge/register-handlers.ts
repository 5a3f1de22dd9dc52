import type { MessageChannels, RequestChannels } from '../../packages/shared/bridge-members.ts'
import { localVideoPathExists, setClipMediaPathResolver } from '../capture/sources/clip-media-scheme.ts'
import { getSettings } from '../core/settings-store.ts'
import { imageCaptioner } from '../library/ai/image-captioner.ts'
import type { CoreServices } from '../services/core-services.ts'
import { accountHandlers } from './account-handlers.ts'
import { aiHandlers } from './ai-handlers.ts'
import { appHandlers } from './app-handlers.ts'
import type { Bridge, MessageHandlers, RequestHandlers } from './bridge-transport.ts'
import { clipFileHandlers } from './clip-files.ts'
import { clipHandlers } from './clip-handlers.ts'
import { createClipMenu } from './clip-menu.ts'
import { collectionHandlers } from './collection-handlers.ts'
import { dataHandlers } from './data-handlers.ts'
import { deletionHandlers } from './deletion-handlers.ts'
import { encryptionHandlers } from './encryption-handlers.ts'
import { readArguments } from './request-arguments.ts'
import { createSettingsChanges } from '../services/settings-changes.ts'
import { settingsHandlers } from './settings-handlers.ts'
import { sharingHandlers } from './sharing-handlers.ts'
import { snippetHandlers } from './snippet-handlers.ts'
import { windowHandlers } from './window-handlers.ts'

/** The events that come from services which know nothing of pages. */
function tellPages({ desktop, events, updates, tray, sharing }: CoreServices): void {
  updates.onUpdateState((state) => {
    events.toEveryWindow('update:state', state)
    tray.refreshTrayMenu()
  })
  imageCaptioner.onProgress((progress) => events.toEveryWindow('ai:captionProgress', progress))
  desktop.drag.on('drag-ended', (window) => events.toWindow(window, 'clipboard:dragEnded'))
  sharing.setOnChange(() => {
    events.toOverlay('clipboard:refresh')
    events.toOverlay('collections:updated')
  })
  sharing.startIfNeeded()
}

/** Answers everything that a page can ask, from now on; to be called once, before there is a window. */
export function registerIpcHandlers(
  bridge: Pick<Bridge, 'handle' | 'onMessage'>,
  services: CoreServices,
  changes = createSettingsChanges(services),
): void {
  const { library } = services
  setClipMediaPathResolver(async (id) => {
    const [clip] = library.getItemsByIds([id])
    return clip && localVideoPathExists(clip)
  })

  const files = clipFileHandlers(services)
  const windows = windowHandlers(services)
  const app = appHandlers(services)
  const requests: RequestHandlers = {
    ...settingsHandlers(services, changes),
    ...clipHandlers(services),
    ...files.requests,
    'clipboard:contextMenu': createClipMenu(services, changes),
    ...deletionHandlers(services),
    ...collectionHandlers(services),
    ...snippetHandlers(services),
    ...dataHandlers(services),
    ...aiHandlers(services),
    ...windows.requests,
    ...app.requests,
    ...accountHandlers(services, changes),
    ...encryptionHandlers(services),
    ...sharingHandlers(services),
  }
  const messages: MessageHandlers = { ...files.messages, ...windows.messages, ...app.messages }

  type Handler = (asking: unknown, ...args: unknown[]) => unknown
  const checked =
    (channel: string, handler: Handler): Handler =>
    (asking, ...args) =>
      handler(asking, ...readArguments(channel as keyof (RequestChannels & MessageChannels), args))
  for (const [channel, handler] of Object.entries(requests))
    bridge.handle(channel as keyof RequestChannels, checked(channel, handler as Handler) as never)
  for (const [channel, handler] of Object.entries(messages))
    bridge.onMessage(channel as keyof MessageChannels, checked(channel, handler as Handler) as never)

  changes.scheduleCapturePauseExpiry(getSettings().capturePausedUntil)
  tellPages(services)
}
