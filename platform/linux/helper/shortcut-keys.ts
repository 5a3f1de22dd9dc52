/** What a Wayland desktop tells of the keys of our shortcuts, and what follows from it. */
import GLib from 'gi://GLib?version=2.0'
import { parseAccelerator } from '../../accelerators.ts'
import { core } from './core.ts'
import { heldModifiers, xCode } from './keys.ts'
import { hasLayers } from './layers.ts'
import { pointerState } from './pointer.ts'
import { isPlasma } from './portal.ts'
import { look } from './screen.ts'
import { expectStuck, goesUp } from './stuck-key.ts'
import { xServer } from './x-server.ts'

const wait = (ms: number) => new Promise<undefined>((resolve) => setTimeout(resolve, ms))

// Whether keys are held

/** Should the desktop not tell when the key goes up. GNOME then tells at least that it is still down. */
const heldFor = () => (hasLayers() ? 2000 : 550)
/** Control and Shift follow the key. */
const MODIFIERS_MS = 100
let heldUntil = 0

/** Plasma lets its X server know which modifiers are held, unless the user forbids it. */
function areHeldAtServer(): boolean {
  const server = isPlasma && xServer()
  return server ? Object.values(heldModifiers(pointerState(server).mask)).includes(true) : false
}
/** It does if it has known of those of a shortcut. */
let doesServerKnow = false

/** Whether the keys of a shortcut may still be down. They would turn Control+V into another shortcut, our own. */
export const isShortcutHeld = () => (doesServerKnow ? areHeldAtServer() : Date.now() < heldUntil)

// Keys that we press

/** Until the desktop has told of a shortcut. */
const TOLD_MS = 100
/** Ours are up again sooner than any finger's. */
const OURS_MS = 40
const LOOK_AGAIN_MS = 20
/** By the clock of the desktop's news. */
let pressingSince = Infinity
let wasCaught = false
let judging: Promise<void> | undefined

/**
 * Whether Control and Shift, still held by the user, made our own shortcut of the paste keys, or would have. Desktops let
 * nobody lift the user's keys, and don't tell when they go up.
 */
export async function areCaught(pressKeys: () => Promise<void>): Promise<boolean> {
  if (isShortcutHeld()) {
    await wait(LOOK_AGAIN_MS)
    return true
  }
  wasCaught = false
  pressingSince = GLib.get_monotonic_time() / 1000
  try {
    await pressKeys()
    await wait(TOLD_MS)
    await judging
  } finally {
    pressingSince = Infinity
  }
  return wasCaught
}

// The desktop's news

/** Desktops tell of a key that is held down again and again. GNOME: first after half a second, then faster than any finger. */
const isRepeated = (gap: number) => gap < 100 || (gap > 480 && gap < 530)
/** Most keys are up by then. GNOME tells so only when Control and Shift are still down. */
const LET_GO_MS = 180
let last = { accelerator: '', time: 0 }
let letGo = (_time: number) => {}

/** When the key that went down last goes up, or another one down; undefined when that takes long. */
const goingUp = () => Promise.race([new Promise<number>((resolve) => (letGo = resolve)), wait(LET_GO_MS)])

export function shortcutWentDown(accelerator: string, time: number): void {
  const gap = time - last.time
  const isHeld = last.accelerator === accelerator && (hasLayers() ? Date.now() < heldUntil : isRepeated(gap))
  last = { accelerator, time }
  doesServerKnow ||= areHeldAtServer()
  heldUntil = Date.now() + heldFor()
  if (isHeld) return
  letGo(time)
  const { key } = parseAccelerator(accelerator, false)!
  const tell = () => core.tell('shortcuts.pressed', accelerator, time, look())
  const tellOnceUp = async (mayBeOurs: boolean) => {
    const up = await goingUp()
    const isOurs = mayBeOurs && up !== undefined && up - time < OURS_MS
    // Pressed while a finger was on it, ours has done nothing.
    if (isOurs || (mayBeOurs && time < pressingSince)) wasCaught = true
    if (up === undefined && !hasLayers()) expectStuck(xCode(key))
    if (!isOurs) tell()
  }
  if (pressingSince < Infinity && key === 'V') judging = tellOnceUp(true)
  else if (hasLayers()) tell()
  else void tellOnceUp(false)
}

export function shortcutWentUp(time: number): void {
  last = { accelerator: '', time: 0 }
  heldUntil = Math.min(heldUntil, Date.now() + MODIFIERS_MS)
  goesUp()
  letGo(time)
}
