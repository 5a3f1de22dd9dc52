import './device-labels.css'

export const DEVICE_BADGE_STYLES = [
  'device-blue',
  'device-purple',
  'device-emerald',
  'device-orange',
  'device-pink',
  'device-cyan',
] as const

export const sumOfCharCodes = (text: string) => {
  let sum = 0
  for (let place = 0; place < text.length; place++) sum += text.charCodeAt(place)
  return sum
}

/** One device keeps one colour. */
export const getDeviceBadgeClass = (key: string) =>
  DEVICE_BADGE_STYLES[sumOfCharCodes(key) % DEVICE_BADGE_STYLES.length] ?? DEVICE_BADGE_STYLES[0]

const PLATFORM_LABELS: Partial<Record<string, string>> = {
  win32: 'Win',
  darwin: 'Mac',
  linux: 'Linux',
  ios: 'iPhone',
  android: 'Android',
  mobile: 'Mobile',
}

export const getPlatformLabel = (platform?: string | null) => (platform ? (PLATFORM_LABELS[platform] ?? platform) : '')

const LONGEST_NAME = 14

/** A device's own name without the platform behind it, short enough for a card. */
export function shortDeviceName(name: string): string {
  const own = name.split(' (')[0] || name
  return own.length > LONGEST_NAME ? `${own.slice(0, LONGEST_NAME - 2)}…` : own
}
