import type { LaunchConfig } from './vellumate-api.ts'

/** Holds until the backend says otherwise. */
export const DEFAULT_LAUNCH_CONFIG: Readonly<LaunchConfig> = {
  waitlistMode: false,
  /** The phone apps are not released yet. */
  mobileWaitlistMode: true,
  affiliatesEnabled: false,
}

/** The flags as the backend keeps them for all users; each one missing takes its default. */
export function parseLaunchConfig(data: Partial<Record<keyof LaunchConfig, unknown>> | null | undefined): LaunchConfig {
  const flag = (name: keyof LaunchConfig) => (data?.[name] ?? DEFAULT_LAUNCH_CONFIG[name]) as boolean
  return {
    waitlistMode: flag('waitlistMode'),
    mobileWaitlistMode: flag('mobileWaitlistMode'),
    affiliatesEnabled: flag('affiliatesEnabled'),
  }
}
