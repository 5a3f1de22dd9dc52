import Keybinder from 'gi://Keybinder?version=3.0'
import { parseAccelerator } from '../../accelerators.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { core } from './core.ts'
import { grabText } from './keys.ts'
import { look } from './screen.ts'

/** The texts that the keyboard is grabbed by, for each accelerator held. */
const held = new Map<string, string>()

export function startShortcuts(): void {
  Keybinder.init()
  // Our texts already name keys as they stand on the keyboard.
  Keybinder.set_use_cooked_accelerators(false)
}

function register(accelerator: string): boolean {
  if (held.has(accelerator)) return true
  const combination = parseAccelerator(accelerator, false)
  const text = combination && grabText(combination)
  // Two accelerators can mean the same keys, such as "Return" and "Enter".
  if (!text || [...held.values()].includes(text)) return false
  const pressed = () => core.tell('shortcuts.pressed', accelerator, Keybinder.get_current_event_time(), look())
  if (!Keybinder.bind(text, pressed)) return false
  held.set(accelerator, text)
  return true
}

function unregister(accelerators: readonly string[]): void {
  for (const accelerator of accelerators) {
    const text = held.get(accelerator)
    if (text) Keybinder.unbind(text)
    held.delete(accelerator)
  }
}

export function releaseShortcuts(): void {
  unregister([...held.keys()])
}

export const shortcutOperations = {
  'shortcuts.register': register,
  'shortcuts.unregister': unregister,
  'shortcuts.isRegistered': (accelerators) => accelerators.map((accelerator) => held.has(accelerator)),
} satisfies Served<HelperOperations>
