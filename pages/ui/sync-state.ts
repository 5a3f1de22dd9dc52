import { useEffect, useState } from 'react'
import type { SyncState } from '../../packages/shared/sync-records.ts'
import { core } from '../bridge/vellumate.ts'

/** The first state of a screen drawn again: the shelf must not show its user as signed out each time it opens. */
let lastTold: SyncState | null = null

/** The account and its sync as the core last told; null until it has. */
export function useSyncState(): SyncState | null {
  const [state, setState] = useState(lastTold)
  useEffect(() => {
    const { sync } = core()
    let isTold = false
    const follow = (news: SyncState) => {
      isTold = true
      lastTold = news
      setState(news)
    }
    const unsubscribe = sync.onState(follow)
    sync.getState().then(
      // What was pushed meanwhile is newer than this answer.
      (answer) => isTold || follow(answer),
      () => {},
    )
    return () => {
      isTold = true
      unsubscribe()
    }
  }, [])
  return state
}
