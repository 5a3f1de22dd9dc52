import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import {
  QUICK_PASTE_SLOT_COUNT,
  quickPasteAcceleratorsForSlot,
} from '../../../packages/shared/quick-paste-accelerators.ts'
import { acceleratorParts, pretty } from './pressed-keys.ts'

/** What the keys of the program do, one entry for each setting that holds some. */
type ShortcutUse = 'globalShortcut' | 'quickPasteAcceleratorPrefix' | 'pasteQueueAccelerator'

const PURPOSES: Record<ShortcutUse, string> = {
  globalShortcut: 'opens Vellumate',
  quickPasteAcceleratorPrefix: 'is a quick paste key',
  pasteQueueAccelerator: 'pastes the next queued clip',
}

/** One text for each combination of keys, however it is written. */
function sameKeys(accelerator: string, isMac: boolean): string {
  const names: Partial<Record<string, string>> = {
    commandorcontrol: isMac ? 'meta' : 'control',
    cmdorctrl: isMac ? 'meta' : 'control',
    command: 'meta',
    cmd: 'meta',
    super: 'meta',
    ctrl: 'control',
    option: 'alt',
    return: 'enter',
  }
  const parts = acceleratorParts(accelerator).map((part) => part.toLowerCase())
  return parts
    .map((part) => names[part] ?? part)
    .sort()
    .join('+')
}

export const slotAccelerators = (prefix: string): string[] =>
  prefix
    ? Array.from({ length: QUICK_PASTE_SLOT_COUNT }, (_, index) =>
        quickPasteAcceleratorsForSlot(prefix, index + 1),
      ).flat()
    : []

function acceleratorsInUse(settings: AppSettings): { use: ShortcutUse; accelerators: string[] }[] {
  const { quickPasteEnabled, quickPasteAcceleratorPrefix: prefix, pasteQueueEnabled, pasteQueueAccelerator } = settings
  return [
    { use: 'globalShortcut', accelerators: [settings.globalShortcut] },
    { use: 'quickPasteAcceleratorPrefix', accelerators: quickPasteEnabled ? slotAccelerators(prefix) : [] },
    { use: 'pasteQueueAccelerator', accelerators: pasteQueueEnabled ? [pasteQueueAccelerator] : [] },
  ]
}

/**
 * Why keys cannot be taken for a use: the program has given them to another. The system would let the first of the two
 * win in silence, and one lost quick-paste key turns off all ten. The keys that copy, cut and paste belong to every program.
 */
export function ownConflict(
  wanted: readonly string[],
  use: ShortcutUse,
  settings: AppSettings,
  isMac: boolean,
): string | null {
  const same = (accelerator: string) => sameKeys(accelerator, isMac)
  const taken = new Map([
    [same('CommandOrControl+V'), 'pastes in every app'],
    [same('CommandOrControl+C'), 'copies in every app'],
    [same('CommandOrControl+X'), 'cuts in every app'],
  ])
  for (const other of acceleratorsInUse(settings)) {
    if (other.use === use) continue
    for (const accelerator of other.accelerators) taken.set(same(accelerator), `${PURPOSES[other.use]} already`)
  }
  const conflict = wanted.find((accelerator) => taken.has(same(accelerator)))
  return conflict ? `${pretty(conflict).join('+')} ${taken.get(same(conflict))}. Try a different one.` : null
}
