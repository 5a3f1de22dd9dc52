export const DESKTOP_VERSION = '3.2.22'
export const APP_VERSION = DESKTOP_VERSION

/** Width and height in px of a clip's card, by the setting `cardSize`; window sizes follow from them. */
export const CARD_SIZES = {
  small: { width: 188, height: 152 },
  medium: { width: 224, height: 184 },
  large: { width: 268, height: 220 },
} as const

export type CardSize = keyof typeof CARD_SIZES

/** Parts of names: an application whose name or process name contains one counts as a password manager. */
export const PASSWORD_MANAGER_APPS = [
  '1Password',
  'Bitwarden',
  'LastPass',
  'KeePass',
  'Dashlane',
  'NordPass',
  'Enpass',
  'RoboForm',
  'Keeper',
] as const
