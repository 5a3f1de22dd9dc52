interface DeviceFilterPreset {
  id: string
  label: string
  /** Platforms that devices record of themselves. */
  platforms: readonly string[]
}

/** Kinds of devices that the shelf can be narrowed to, in the menu's order. */
export const DEVICE_FILTER_PRESETS: readonly DeviceFilterPreset[] = [
  { id: 'mac', label: 'Mac', platforms: ['darwin'] },
  { id: 'windows', label: 'Windows', platforms: ['win32'] },
  { id: 'linux', label: 'Linux', platforms: ['linux'] },
  { id: 'iphone', label: 'iPhone & iPad', platforms: ['ios'] },
  { id: 'android', label: 'Android', platforms: ['android'] },
  // Early phone versions recorded no more than "mobile".
  { id: 'mobile', label: 'Mobile', platforms: ['ios', 'android', 'mobile'] },
  { id: 'apple', label: 'Apple devices', platforms: ['darwin', 'ios'] },
  { id: 'desktop', label: 'Computers', platforms: ['darwin', 'win32', 'linux'] },
]

/** The presets that some device of the account belongs to. */
export function offeredDevicePresets(devicePlatforms: readonly string[]): DeviceFilterPreset[] {
  return DEVICE_FILTER_PRESETS.filter(({ platforms }) => platforms.some((name) => devicePlatforms.includes(name)))
}

export function platformDisplayName(platform: string | null | undefined): string {
  switch (platform?.toLowerCase()) {
    case 'darwin':
    case 'mac':
    case 'macos':
      return 'Mac'
    case 'win32':
    case 'windows':
      return 'Windows PC'
    case 'linux':
      return 'Linux PC'
    default:
      return 'device'
  }
}
