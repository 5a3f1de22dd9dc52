import GLib from 'gi://GLib?version=2.0'
import Keybinder from 'gi://Keybinder?version=3.0'
import { parseAccelerator } from '../../accelerators.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { core } from './core.ts'
import { grabbedCodes, grabText, keymap, sameWithKey } from './keys.ts'
import { isWaylandSession } from './portal.ts'
import { isHeldAtPortal, portalLendsKeys, registerAtPortal, unregisterAtPortal } from './portal-shortcuts.ts'
import { look } from './screen.ts'

interface Grab {
  /** What the keyboard is grabbed by. */
  text: string
  /** The keys that it took, which the text may name no longer once the layout has changed. */
  codes: readonly number[]
}

/** By accelerator. */
const held = new Map<string, Grab>()

/** A changed layout is told of several times. */
const LAYOUT_SETTLES_MS = 200

export function startShortcuts(): void {
  if (isWaylandSession) return
  Keybinder.init()
  // Our texts already name keys as they stand on the keyboard.
  Keybinder.set_use_cooked_accelerators(false)
  let waiting = 0
  keymap().connect('keys-changed', () => {
    if (waiting) GLib.source_remove(waiting)
    waiting = GLib.timeout_add(GLib.PRIORITY_DEFAULT, LAYOUT_SETTLES_MS, () => {
      waiting = 0
      followLayout()
      return GLib.SOURCE_REMOVE
    })
  })
}

function textFor(accelerator: string): string | undefined {
  const combination = parseAccelerator(accelerator, false)
  return combination && grabText(combination)
}

function grab(accelerator: string, text: string): boolean {
  const pressed = () => core.tell('shortcuts.pressed', accelerator, Keybinder.get_current_event_time(), look())
  if (!Keybinder.bind(text, pressed)) return false
  held.set(accelerator, { text, codes: grabbedCodes(text) })
  return true
}

function register(accelerator: string): boolean {
  if (held.has(accelerator)) return true
  const text = textFor(accelerator)
  // Two accelerators can mean the same keys, such as "Return" and "Enter".
  if (!text || [...held.values()].some((grab) => grab.text === text)) return false
  return grab(accelerator, text)
}

/** A key can only be let go of by its name: by that which it has now. */
function releaseKey(text: string, code: number): void {
  const nameNow = sameWithKey(text, code)
  if (nameNow && Keybinder.bind(nameNow, () => {})) Keybinder.unbind(nameNow)
}

/** On another layout the same keys have other names, and the same names other keys. */
function followLayout(): void {
  const moved = [...held].filter(
    ([accelerator, { text, codes }]) => textFor(accelerator) !== text || grabbedCodes(text).join() !== codes.join(),
  )
  unregister(moved.map(([accelerator]) => accelerator))
  for (const [, { text, codes }] of moved) for (const code of codes) releaseKey(text, code)
  for (const [accelerator] of moved) register(accelerator)
}

function unregister(accelerators: readonly string[]): void {
  for (const accelerator of accelerators) {
    const grab = held.get(accelerator)
    if (grab) Keybinder.unbind(grab.text)
    held.delete(accelerator)
  }
}

export function releaseShortcuts(): void {
  unregister([...held.keys()])
}

/** Under Wayland only the desktop itself can lend keys. */
export const shortcutOperations = (
  isWaylandSession
    ? {
        'shortcuts.areLent': portalLendsKeys,
        'shortcuts.register': registerAtPortal,
        'shortcuts.unregister': unregisterAtPortal,
        'shortcuts.isRegistered': (accelerators) => accelerators.map(isHeldAtPortal),
      }
    : {
        'shortcuts.areLent': () => true,
        'shortcuts.register': register,
        'shortcuts.unregister': unregister,
        'shortcuts.isRegistered': (accelerators) => accelerators.map((accelerator) => held.has(accelerator)),
      }
) satisfies Served<HelperOperations>
