import { useEffect, useState } from 'react'
import type { LaunchConfig } from '../../packages/shared/vellumate-api.ts'
import { core } from '../bridge/vellumate.ts'

/** What holds until the core has said otherwise: nothing is promised that may not be open yet. */
const UNKNOWN: LaunchConfig = { waitlistMode: false, mobileWaitlistMode: true, affiliatesEnabled: false }

/** Which parts of the product are open to everybody by now. */
export function useLaunchConfig(): { config: LaunchConfig; ready: boolean } {
  const [state, setState] = useState({ config: UNKNOWN, ready: false })
  useEffect(() => {
    core()
      .launch.getConfig()
      .then(
        (config) => setState({ config: { ...UNKNOWN, ...config }, ready: true }),
        () => setState({ config: UNKNOWN, ready: true }),
      )
  }, [])
  return state
}

export const syncTipTitle = (mobileAppsWaitlisted: boolean) =>
  mobileAppsWaitlisted
    ? 'Want these clips on another computer too? Sign in to sync across Mac, Windows, and Linux.'
    : 'Want these clips on your phone too? Sign in to sync across Mac, Windows, iPhone & Android.'
