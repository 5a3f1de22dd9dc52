import { useEffect, useState } from 'react'
import { DEFAULT_LAUNCH_CONFIG, parseLaunchConfig } from '../../packages/shared/launch-config.ts'
import type { LaunchConfig } from '../../packages/shared/vellumate-api.ts'
import { core } from '../bridge/vellumate.ts'

/** Which parts of the product are open to everybody by now. */
export function useLaunchConfig(): { config: LaunchConfig; ready: boolean } {
  const [state, setState] = useState({ config: DEFAULT_LAUNCH_CONFIG, ready: false })
  useEffect(() => {
    core()
      .launch.getConfig()
      .then(
        (config) => setState({ config: parseLaunchConfig(config), ready: true }),
        () => setState({ config: DEFAULT_LAUNCH_CONFIG, ready: true }),
      )
  }, [])
  return state
}

export const syncTipTitle = (mobileAppsWaitlisted: boolean) =>
  mobileAppsWaitlisted
    ? 'Want these clips on another computer too? Sign in to sync them.'
    : 'Want these clips on your phone too? Sign in to sync them.'
