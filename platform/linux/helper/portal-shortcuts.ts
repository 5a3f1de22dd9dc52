import GLib from 'gi://GLib?version=2.0'
import { parseAccelerator } from '../../accelerators.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { core } from './core.ts'
import { explain } from './dialogs.ts'
import { heldModifiers, portalTrigger, xCode } from './keys.ts'
import { hasLayers } from './layers.ts'
import { releaseAtPlasma, takeAtPlasma } from './plasma-keys.ts'
import { pointerState } from './pointer.ts'
import { isKnownByName, isPlasma, Portal } from './portal.ts'
import { look } from './screen.ts'
import { expectStuck, goesUp } from './stuck-key.ts'
import { xServer } from './x-server.ts'

/** The program takes its keys one by one; the user shall be asked once for all of them. */
const GATHER_MS = 400
/** It lets go of all keys to take them again; with one that is released the user's own choice for it is lost. */
const RELEASE_MS = 3000

const portal = new Portal('GlobalShortcuts')
/** What for, by accelerator. */
const wanted = new Map<string, string>()
let bound = ''
let session: string | undefined
let gathering: ReturnType<typeof setTimeout> | undefined
let releasing: ReturnType<typeof setTimeout> | undefined
let binding = Promise.resolve()
let mayAsk = true

/** Desktops tell of a key that is held down again and again. GNOME: first after half a second, then faster than any finger. */
const isRepeated = (gap: number) => gap < 100 || (gap > 480 && gap < 530)
/** Most keys are up by then. GNOME tells so only when Control and Shift are still down. */
const LET_GO_MS = 180

let isHearing = false
let last = { accelerator: '', time: 0 }
/** Tells of the shortcut whose key was down until now. */
let letGo = () => {}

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
/** It does if it knows of those of a shortcut. */
let doesServerKnow = false

/** Whether the keys of a shortcut may still be down. They would turn Control+V into another shortcut, our own. */
export const isShortcutHeld = () => (doesServerKnow ? areHeldAtServer() : Date.now() < heldUntil)

/** Until the desktop has told of a shortcut. */
const TOLD_MS = 100
let isPasting = false
let wasCaught = false

/**
 * Whether Control and Shift, still held by the user, made our own shortcut of the paste keys. Desktops let nobody lift the
 * user's keys, and don't tell when they go up.
 */
export async function areCaught(pressKeys: () => Promise<void>): Promise<boolean> {
  wasCaught = false
  isPasting = true
  try {
    await pressKeys()
    await new Promise((resolve) => setTimeout(resolve, TOLD_MS))
  } finally {
    isPasting = false
  }
  return wasCaught
}

function pressed(accelerator: string, time: number): void {
  const tell = () => core.tell('shortcuts.pressed', accelerator, time, look())
  if (hasLayers()) return tell()
  letGo()
  const timer = setTimeout(() => {
    expectStuck(xCode(parseAccelerator(accelerator, false)!.key))
    letGo()
  }, LET_GO_MS)
  letGo = () => {
    letGo = () => {}
    clearTimeout(timer)
    tell()
  }
}

function hearKeys(): void {
  if (isHearing) return
  isHearing = true
  portal.hear('Activated', ([of, name, at]) => {
    const [accelerator, time] = [name as string, Number(at)]
    if (of !== session || !wanted.has(accelerator)) return
    if (isPasting && parseAccelerator(accelerator, false)!.key === 'V') return void (wasCaught = true)
    const isHeld =
      last.accelerator === accelerator && (hasLayers() ? Date.now() < heldUntil : isRepeated(time - last.time))
    last = { accelerator, time }
    doesServerKnow ||= areHeldAtServer()
    heldUntil = Date.now() + heldFor()
    if (!isHeld) pressed(accelerator, time)
  })
  portal.hear('Deactivated', () => {
    last = { accelerator: '', time: 0 }
    heldUntil = Math.min(heldUntil, Date.now() + MODIFIERS_MS)
    goesUp()
    letGo()
  })
}

/** Where Plasma knows no program by its desktop entry, it keeps the answer for this name. */
const SESSION = 'vellumate_shortcuts'

/** What the desktop has kept of the user's earlier answers: Plasma all of it, GNOME nothing before it is asked again. */
async function listKept(of: string): Promise<string[]> {
  const { results } = await portal.ask('ListShortcuts', '(oa{sv})', of, {})
  return ((results.shortcuts ?? []) as [name: string, properties: unknown][]).map(([name]) => name)
}

/**
 * Desktops keep the user's answer by the name of a shortcut: each combination has one of its own. Plasma opens its System
 * Settings at each binding, so it is asked only for keys that it does not know.
 */
async function bind(): Promise<void> {
  const names = [...wanted.keys()]
  if (names.join() === bound) return
  bound = names.join()
  if (session) await portal.close(session)
  session = undefined
  if (names.length === 0) return
  hearKeys()
  session = await portal.open(SESSION)
  const kept = await listKept(session)
  if (names.every((name) => kept.includes(name))) return
  if (!mayAsk) {
    bound = ''
    return
  }
  const shortcuts = names.map((name) => [
    name,
    {
      description: new GLib.Variant('s', wanted.get(name)!),
      preferred_trigger: new GLib.Variant('s', portalTrigger(parseAccelerator(name, false)!, isPlasma)),
    },
  ])
  if (isPlasma)
    void explain(
      'new shortcuts',
      'Plasma shows them in its System Settings, where you can change them. They work already: just close that window.',
    )
  // Some desktops answer that it failed although it worked, so the answer says nothing.
  await portal.ask('BindShortcuts', '(oa(sa{sv})sa{sv})', session, shortcuts, '', {})
}

async function releaseUnwanted(): Promise<void> {
  const kept = session ? await listKept(session) : []
  const unwanted = kept.filter((name) => !wanted.has(name) && parseAccelerator(name, false))
  if (unwanted.length > 0) await releaseAtPlasma(unwanted)
}

function gather(): void {
  if (gathering) clearTimeout(gathering)
  if (releasing) clearTimeout(releasing)
  if (isPlasma)
    releasing = setTimeout(() => {
      binding = binding.then(releaseUnwanted).catch((error: Error) => {
        console.warn(`[desktop] keys that are not used any more stay taken: ${error.message}`)
      })
    }, RELEASE_MS)
  gathering = setTimeout(() => {
    binding = binding.then(bind).catch((error: Error) => {
      bound = ''
      console.error(`[desktop] the desktop lends no keys: ${error.message}`)
    })
  }, GATHER_MS)
}

function letAsk(on: boolean): void {
  mayAsk = on
  if (on) gather()
}

async function register(accelerator: string, purpose: string): Promise<boolean> {
  const combination = parseAccelerator(accelerator, false)
  // The user is shown all of them: the keypad's would only repeat the digits'.
  if (!combination || combination.key.startsWith('num') || !(await portal.exists())) return false
  if (isPlasma && isKnownByName() && !(await takeAtPlasma(accelerator, purpose).catch(() => true))) return false
  wanted.set(accelerator, purpose)
  gather()
  return true
}

function unregister(accelerators: readonly string[]): void {
  for (const accelerator of accelerators) wanted.delete(accelerator)
  gather()
}

/** For the end of the program, which this process may outlive by a moment. */
export const releaseShortcuts = async () => session && portal.close(session)

/** Under Wayland only the desktop itself can lend keys. */
export const shortcutOperations = {
  'shortcuts.letAsk': letAsk,
  'shortcuts.areLent': () => portal.exists(),
  'shortcuts.register': register,
  'shortcuts.unregister': unregister,
  'shortcuts.isRegistered': (accelerators) => accelerators.map((accelerator) => wanted.has(accelerator)),
} satisfies Served<HelperOperations>
