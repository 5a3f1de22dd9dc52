import { clipContentEventAt } from './shelf-rules.ts'

/** A place in the timeline this far past the last real copy was not earned by one. */
export const CLIP_TIMELINE_INFLATION_MS = 60_000

/** The time that a clip pushed too far forward belongs at; null when it stands right. */
export function repairedClipUpdatedAt(updatedAt: number, createdAt: number, contentEventAt?: unknown): number | null {
  const eventAt = clipContentEventAt(createdAt, contentEventAt)
  if (!Number.isFinite(updatedAt) || !Number.isFinite(eventAt)) return null
  return updatedAt - eventAt > CLIP_TIMELINE_INFLATION_MS ? eventAt : null
}
