/** A copy made on another device of the account, as it arrives. */
export interface HandoffEvent {
  eventId: string
  /** One more than the event before it. */
  seq: number
  hash: string
  deviceId: string
  /** When the copy was made, epoch ms; by this device's clock, as far as that is known. */
  capturedAt: number
}

/** The last event that was handled. */
export type HandoffWatermark = Pick<HandoffEvent, 'seq' | 'eventId'>

/** What the clipboard will hold because an event was applied, so that it does not count as a copy made here. */
export interface HandoffEcho {
  eventId: string
  hash: string
  expiresAt: number
}

/** An older copy is history, not something that its user wants to paste elsewhere right now. */
export const HANDOFF_PUBLISH_WINDOW_MS = 30_000
/** A copy that arrives later than this stays in the history. */
export const HANDOFF_APPLY_WINDOW_MS = 60_000
/** Somebody who has just copied here wants that copy. */
export const HANDOFF_LOCAL_COPY_GUARD_MS = 2_000
const HANDOFF_ECHO_MS = 10_000

export function createHandoffEventId(deviceId: string, capturedAt: number, random = Math.random()): string {
  return `${deviceId}-${capturedAt.toString(36)}-${random.toString(36).slice(2, 12)}`
}

export function isHandoffNewer(event: HandoffWatermark, watermark: HandoffWatermark | null | undefined): boolean {
  if (!watermark) return true
  return event.seq === watermark.seq ? event.eventId !== watermark.eventId : event.seq > watermark.seq
}

export function shouldPublishHandoff(capturedAt: number, now = Date.now()): boolean {
  const age = now - capturedAt
  return age >= -HANDOFF_APPLY_WINDOW_MS && age <= HANDOFF_PUBLISH_WINDOW_MS
}

/** Whether a copy made elsewhere goes onto this device's clipboard. */
export function shouldApplyHandoff(
  event: Omit<HandoffEvent, 'hash'>,
  input: {
    /** This device. */
    deviceId: string
    watermark: HandoffWatermark | null
    /** When a copy was last made here, epoch ms. */
    localCopyAt: number | null
    now?: number
  },
): boolean {
  const { deviceId, watermark, localCopyAt, now = Date.now() } = input
  if (event.deviceId === deviceId || !isHandoffNewer(event, watermark)) return false
  if (!(Math.abs(now - event.capturedAt) <= HANDOFF_APPLY_WINDOW_MS)) return false
  if (localCopyAt === null || localCopyAt > now) return true
  // One that was long on its way replaces nothing that was copied here since.
  return now - localCopyAt >= HANDOFF_LOCAL_COPY_GUARD_MS && event.capturedAt >= localCopyAt
}

export function createHandoffEcho(
  event: Pick<HandoffEvent, 'eventId' | 'hash'>,
  now = Date.now(),
  ttlMs = HANDOFF_ECHO_MS,
): HandoffEcho {
  return { eventId: event.eventId, hash: event.hash, expiresAt: now + ttlMs }
}

export function matchesHandoffEcho(
  echo: HandoffEcho | null | undefined,
  input: { hash: string; eventId?: string },
  now = Date.now(),
): boolean {
  if (!echo || echo.expiresAt < now) return false
  return input.hash === echo.hash || (input.eventId !== undefined && input.eventId === echo.eventId)
}
