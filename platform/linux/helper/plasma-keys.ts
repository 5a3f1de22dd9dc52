import Gdk from 'gi://Gdk?version=3.0'
import GLib from 'gi://GLib?version=2.0'
import { parseAccelerator } from '../../accelerators.ts'
import { callBus } from './bus.ts'
import { portalTrigger } from './keys.ts'
import { APP_ID } from './portal.ts'

const SERVICE = 'org.kde.kglobalaccel'
const KEYS = [SERVICE, '/kglobalaccel', 'org.kde.KGlobalAccel'] as const

const MODIFIERS: Record<string, number> = { SHIFT: 1 << 25, CTRL: 1 << 26, ALT: 1 << 27, LOGO: 1 << 28 }
/** Plasma counts keys by their characters, and these, which have none, row by row. */
const ROWS: readonly (readonly [first: number, names: readonly string[]])[] = [
  [0x01000000, ['Escape', 'Tab', 'ISO_Left_Tab', 'BackSpace', 'Return', 'KP_Enter', 'Insert', 'Delete']],
  [0x01000010, ['Home', 'End', 'Left', 'Up', 'Right', 'Down', 'Page_Up', 'Page_Down']],
  [0x01000030, Array.from({ length: 24 }, (_, index) => `F${index + 1}`)],
]

/** A combination in Plasma's numbers. */
function numberOf(accelerator: string): number {
  const held = portalTrigger(parseAccelerator(accelerator, false)!, true).split('+')
  const name = held.pop()!
  const [first, names] = ROWS.find(([, row]) => row.includes(name)) ?? []
  const character = String.fromCodePoint(Gdk.keyval_to_unicode(Gdk.keyval_from_name(name)))
  const key = names ? first! + names.indexOf(name) : character.toUpperCase().codePointAt(0)!
  return held.reduce((sum, modifier) => sum | MODIFIERS[modifier]!, key)
}

/**
 * Makes a combination known to Plasma, which asks its user, in its System Settings, only about keys that it does not know.
 * False when another program has it. What the user has chosen for it there stays.
 */
export async function takeAtPlasma(accelerator: string, purpose: string): Promise<boolean> {
  const keys = [numberOf(accelerator), 0, 0, 0]
  const action = [APP_ID, accelerator, 'Vellumate', purpose]
  const isFree = new GLib.Variant('((ai)s)', [[keys], APP_ID])
  await callBus(KEYS, 'doRegister', new GLib.Variant('(as)', [action]))
  const [taken] = await callBus(KEYS, 'setShortcutKeys', new GLib.Variant('(asa(ai)u)', [action, [[keys]], 0]))
  if ((taken as [number[]][]).some(([[key]]) => key)) return true
  return (await callBus(KEYS, 'globalShortcutAvailable', isFree))[0] as boolean
}

/** Plasma goes on holding all keys that it has kept, also for a program that wants others now. */
export async function releaseAtPlasma(names: readonly string[]): Promise<void> {
  const [paths] = (await callBus(KEYS, 'allComponents', null)) as [string[]]
  for (const path of paths) {
    const [held] = (await callBus([SERVICE, path, `${SERVICE}.Component`], 'shortcutNames', null)) as [string[]]
    const unwanted = names.filter((name) => held.includes(name))
    if (unwanted.length === 0) continue
    // Older versions know us by the name of whatever program started us.
    const nameOf = new GLib.Variant('(ss)', [`${SERVICE}.Component`, 'uniqueName'])
    const [component] = await callBus([SERVICE, path, 'org.freedesktop.DBus.Properties'], 'Get', nameOf)
    for (const name of unwanted)
      await callBus(KEYS, 'unregister', new GLib.Variant('(ss)', [component as string, name]))
  }
}
