import { type BridgeLaunch, MOVE_WINDOW, SAY } from '../../packages/shared/bridge-messages.ts'
import { BridgeConnection } from './bridge-connection.ts'
import { buildBridgeObject } from './bridge-object.ts'
import { watchDragRegions } from './drag-regions.ts'
import { MEDIA_ADDRESS } from './playable-url.ts'
import { watchMessages } from './spoken-messages.ts'

/** Written around this script by the core. */
declare const vellumateLaunch: BridgeLaunch

// A web view may run this wherever the window goes.
if (location.origin === vellumateLaunch.origin && window === window.top) {
  const line = new BridgeConnection(vellumateLaunch.address)
  Object.defineProperty(window, 'vellumate', { value: buildBridgeObject(line, vellumateLaunch), enumerable: true })
  Object.defineProperty(window, MEDIA_ADDRESS, { value: vellumateLaunch.mediaAddress })
  watchDragRegions(() => line.tell(MOVE_WINDOW, []))
  watchMessages((text) => line.tell(SAY, [text]))
}
