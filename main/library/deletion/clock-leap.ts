import type { Store } from '../store/store.ts'

const HOUR_MS = 60 * 60 * 1000
const DAY_MS = 24 * HOUR_MS
/** After longer without a look at the clock, it may be wrong as well as the user have been away. */
const LEAP_MS = 30 * DAY_MS

interface Clock {
  seenAt: number
  leaptAt: number | null
}

/**
 * Whether clips may be erased for their age. A clock that is set ahead makes a whole history old at once, and what is
 * erased cannot be had back: after a leap everything stays for a day, in which the clock can be put right.
 */
export function mayErase(store: Store, now: number): boolean {
  const known = store.get<Clock>('SELECT seen_at AS seenAt, leapt_at AS leaptAt FROM clock')
  const clock = lookAtClock(known ?? { seenAt: now, leaptAt: null }, now)
  if (!known || clock.leaptAt !== known.leaptAt || Math.abs(clock.seenAt - known.seenAt) > HOUR_MS)
    store.run('INSERT OR REPLACE INTO clock (place, seen_at, leapt_at) VALUES (1, ?, ?)', clock.seenAt, clock.leaptAt)
  return clock.leaptAt === null
}

function lookAtClock({ seenAt, leaptAt }: Clock, now: number): Clock {
  if (leaptAt !== null && now < leaptAt) return { seenAt: now, leaptAt: null } // It was put right.
  if (now - seenAt > LEAP_MS) return { seenAt: now, leaptAt: now }
  // A clock that is behind for a while, as at the start of some computers, is no news.
  return { seenAt: Math.max(seenAt, now), leaptAt: leaptAt !== null && now < leaptAt + DAY_MS ? leaptAt : null }
}
