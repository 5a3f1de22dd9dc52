/** Kinds of apps that share the settings catalogue. */
export const SETTINGS_PLATFORMS = ['desktop', 'ios', 'android', 'web'] as const
export type SettingsPlatform = (typeof SETTINGS_PLATFORMS)[number]

export const NATIVE: readonly SettingsPlatform[] = ['desktop', 'ios', 'android']
export const MOBILE: readonly SettingsPlatform[] = ['ios', 'android']
