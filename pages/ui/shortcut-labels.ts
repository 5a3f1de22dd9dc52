import { quickPasteAcceleratorForSlot } from '../../packages/shared/quick-paste-accelerators.ts'
import { getVellumateAPI } from '../bridge/vellumate.ts'

/** The bridge says where the pages run: what a web view says of its platform is not to be trusted. */
export const isMacPlatform = getVellumateAPI()?.app.platform === 'darwin'

export const MOD_KEY = isMacPlatform ? 'Cmd' : 'Ctrl'
/** The same key where room is short. */
export const MOD_SIGN = isMacPlatform ? '⌘' : 'Ctrl'
export const GLOBAL_SHORTCUT_LABEL = `${MOD_KEY}+Shift+V`
export const PASTE_LABEL = `${MOD_KEY}+V`
export const SEARCH_LABEL = `${MOD_KEY}+F`

/** An accelerator in words, such as "Ctrl+Shift+V". */
export function shortcutLabel(accelerator?: string | null): string {
  if (!accelerator) return GLOBAL_SHORTCUT_LABEL
  return accelerator
    .replace(/CommandOrControl|CmdOrCtrl/gi, MOD_KEY)
    .replace(/Command/gi, 'Cmd')
    .replace(/Control/gi, 'Ctrl')
    .replace(/Option/gi, isMacPlatform ? 'Option' : 'Alt')
    .replace(/Super/gi, isMacPlatform ? 'Cmd' : 'Win')
}

const MAC_SYMBOLS: Partial<Record<string, string>> = {
  CommandOrControl: '⌘',
  CmdOrCtrl: '⌘',
  Command: '⌘',
  Meta: '⌘',
  Super: '⌘',
  Control: '⌃',
  Alt: '⌥',
  Option: '⌥',
  Shift: '⇧',
}

const PLAIN_NAMES: Partial<Record<string, string>> = {
  CommandOrControl: 'Ctrl',
  CmdOrCtrl: 'Ctrl',
  Command: 'Ctrl',
  Super: 'Win',
  Meta: 'Ctrl',
  Control: 'Ctrl',
  Option: 'Alt',
}

/** An accelerator in the signs of the platform: "⌘⇧V", elsewhere "Ctrl+Shift+V". */
export function formatShortcutSymbols(accelerator: string, mac = isMacPlatform): string {
  const names = mac ? MAC_SYMBOLS : PLAIN_NAMES
  const parts = accelerator.split('+').filter(Boolean)
  return parts.map((part) => names[part] ?? part).join(mac ? '' : '+')
}

export const quickPasteSlotShortcutLabel = (prefix: string, slot: number) =>
  formatShortcutSymbols(quickPasteAcceleratorForSlot(prefix, slot))
