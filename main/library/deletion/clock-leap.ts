import { mergeItemMetadata } from '../clips/clip-updates.ts'
import { updateClip } from '../store/clip-table.ts'
import type { Store } from '../store/store.ts'

const HOUR_MS = 60 * 60 * 1000
const DAY_MS = 24 * HOUR_MS
/** After longer without a look at the clock, it may be wrong as well as the user have been away. */
const LEAP_MS = 30 * DAY_MS

interface Clock {
  /** The latest time that the clock has told, leaps left out. */
  seenAt: number
  /** What it told first after leaping ahead. */
  leaptAt: number | null
}

/**
 * Whether clips may be erased for their age. A clock that is set ahead makes a whole history old at once, and what is
 * erased cannot be had back: after a leap everything stays for a day, in which the clock can be put right.
 */
export function mayErase(store: Store, now: number): boolean {
  const known = store.get<Clock>('SELECT seen_at AS seenAt, leapt_at AS leaptAt FROM clock')
  const clock = lookAtClock(known ?? { seenAt: now, leaptAt: null }, now)
  if (known?.leaptAt && clock.leaptAt === null && now < known.leaptAt) bringBack(store, now)
  if (!known || clock.leaptAt !== known.leaptAt || Math.abs(clock.seenAt - known.seenAt) > HOUR_MS)
    store.run('INSERT OR REPLACE INTO clock (place, seen_at, leapt_at) VALUES (1, ?, ?)', clock.seenAt, clock.leaptAt)
  return clock.leaptAt === null
}

function lookAtClock({ seenAt, leaptAt }: Clock, now: number): Clock {
  // A clock that is behind for a while, as at the start of some computers, is no news.
  if (now < seenAt) return { seenAt, leaptAt }
  if (leaptAt === null) return now - seenAt > LEAP_MS ? { seenAt, leaptAt: now } : { seenAt: now, leaptAt }
  const isLeaping = now >= leaptAt && now < leaptAt + DAY_MS
  return isLeaping ? { seenAt, leaptAt } : { seenAt: now, leaptAt: null }
}

/**
 * Clips that were copied while the clock was ahead would keep their times to come, and each new copy would follow them
 * there to stand in front. They get the last places before now, in the same order.
 */
function bringBack(store: Store, now: number): void {
  const clips = store.all<{ id: string; created_at: number; copy_count: number }>(
    'SELECT id, created_at, copy_count FROM clipboard_items WHERE updated_at > ? ORDER BY updated_at DESC',
    now,
  )
  store.transaction(() => {
    let place = now + 1
    for (const { id, created_at, copy_count } of clips) {
      place = copy_count === 1 && created_at < place ? created_at : place - 1
      updateClip(store, id, { updated_at: place, created_at: Math.min(created_at, place) })
      mergeItemMetadata(store, id, { contentEventAt: place }, false)
    }
  })
}
