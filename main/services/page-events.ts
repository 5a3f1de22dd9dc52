import type { EventPayloads } from '../../packages/shared/bridge-members.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import type { Bridge } from '../bridge/bridge-transport.ts'

type Payload<Channel extends keyof EventPayloads> = EventPayloads[Channel] extends undefined
  ? []
  : [payload: EventPayloads[Channel]]

/** Tells the pages what has changed. An event that no window is there to hear is dropped. */
export interface PageEvents {
  toOverlay<Channel extends keyof EventPayloads>(channel: Channel, ...payload: Payload<Channel>): void
  toEveryWindow<Channel extends keyof EventPayloads>(channel: Channel, ...payload: Payload<Channel>): void
  toWindow<Channel extends keyof EventPayloads>(
    window: DesktopWindow,
    channel: Channel,
    ...payload: Payload<Channel>
  ): void
}

export function createPageEvents(
  bridge: Pick<Bridge, 'send' | 'sendAll'>,
  overlayWindow: () => DesktopWindow | null,
): PageEvents {
  return {
    toOverlay: (channel, ...payload) => bridge.send(overlayWindow(), channel, ...payload),
    toEveryWindow: (channel, ...payload) => bridge.sendAll(channel, ...payload),
    toWindow: (window, channel, ...payload) => bridge.send(window, channel, ...payload),
  }
}
