import GLib from 'gi://GLib?version=2.0'
import { parseAccelerator } from '../../accelerators.ts'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'
import { explain } from './dialogs.ts'
import { portalTrigger } from './keys.ts'
import { releaseAtPlasma, takeAtPlasma } from './plasma-keys.ts'
import { isKnownByName, isPlasma, Portal } from './portal.ts'
import { shortcutWentDown, shortcutWentUp } from './shortcut-keys.ts'

const portal = new Portal('GlobalShortcuts')
/** What for, by accelerator. */
const wanted = new Map<string, string>()
let bound = ''
let session: string | undefined
let binding = Promise.resolve()
let lastFailure = ''

let isHearing = false

/** By the desktop's clock; Plasma tells no times. */
const timeOf = (told: unknown) => Number(told) || GLib.get_monotonic_time() / 1000

function hearKeys(): void {
  if (isHearing) return
  isHearing = true
  portal.hear('Activated', ([of, name, at]) => {
    if (of === session && wanted.has(name as string)) shortcutWentDown(name as string, timeOf(at))
  })
  portal.hear('Deactivated', ([, , at]) => shortcutWentUp(timeOf(at)))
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
async function bind(keys: ReadonlyMap<string, string>, mayAsk: boolean): Promise<void> {
  const names = [...keys.keys()]
  const wish = String([mayAsk, ...names])
  if (wish === bound) return
  bound = wish
  if (session) await portal.close(session)
  session = undefined
  if (names.length === 0) return
  hearKeys()
  session = await portal.open(SESSION)
  const kept = await listKept(session)
  if (names.every((name) => kept.includes(name))) {
    const unwanted = kept.filter((name) => !keys.has(name) && !wanted.has(name) && parseAccelerator(name, false))
    if (isPlasma && unwanted.length > 0)
      await releaseAtPlasma(unwanted).catch((error: Error) =>
        console.warn(`[desktop] keys that are not used any more stay taken: ${error.message}`),
      )
    return
  }
  if (!mayAsk) return
  const shortcuts = names.map((name) => [
    name,
    {
      description: new GLib.Variant('s', keys.get(name)!),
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

/** All that was taken and given back until now is one change for the desktop, and one question for its user. */
function settle(mayAsk: boolean): void {
  const keys = new Map(wanted)
  binding = binding
    .then(() => bind(keys, mayAsk))
    .catch((error: Error) => {
      // Tried again with the next look for lost keys, some seconds later.
      bound = ''
      if (error.message !== lastFailure) console.error(`[desktop] the desktop lends no keys: ${error.message}`)
      lastFailure = error.message
    })
}

async function register(accelerator: string, purpose: string): Promise<boolean> {
  const combination = parseAccelerator(accelerator, false)
  // The user is shown all of them: the keypad's would only repeat the digits'.
  if (!combination || combination.key.startsWith('num') || !(await portal.exists())) return false
  wanted.set(accelerator, purpose)
  const isTaken = isPlasma && isKnownByName() ? await takeAtPlasma(accelerator, purpose).catch(() => true) : true
  if (!isTaken) wanted.delete(accelerator)
  return isTaken
}

function unregister(accelerators: readonly string[]): void {
  for (const accelerator of accelerators) wanted.delete(accelerator)
}

/** For the end of the program, which this process may outlive by a moment. */
export async function releaseShortcuts(): Promise<void> {
  const open = session
  session = undefined
  if (open) await portal.close(open)
}

/** Under Wayland only the desktop itself can lend keys. */
export const shortcutOperations = {
  'shortcuts.settle': settle,
  'shortcuts.areLent': () => portal.exists(),
  'shortcuts.register': register,
  'shortcuts.unregister': unregister,
  'shortcuts.isRegistered': (accelerators) => accelerators.map((accelerator) => wanted.has(accelerator)),
} satisfies Served<HelperOperations>
