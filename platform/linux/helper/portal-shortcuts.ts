import GLib from 'gi://GLib?version=2.0'
import { parseAccelerator } from '../../accelerators.ts'
import { core } from './core.ts'
import { portalTrigger } from './keys.ts'
import { isPlasma, Portal } from './portal.ts'
import { look } from './screen.ts'

/** The program takes its keys one by one; the user shall be asked once for all of them. */
const GATHER_MS = 400

const portal = new Portal('GlobalShortcuts')
/** What for, by accelerator. */
const wanted = new Map<string, string>()
let bound = ''
let session: string | undefined
let gathering: ReturnType<typeof setTimeout> | undefined
let binding = Promise.resolve()

let isHearing = false

function hearKeys(): void {
  if (isHearing) return
  isHearing = true
  portal.hear('Activated', ([of, accelerator, time]) => {
    if (of === session && wanted.has(accelerator as string))
      core.tell('shortcuts.pressed', accelerator as string, Number(time), look())
  })
}

/** Desktops keep the user's answer by the name of a shortcut: each combination has one of its own. */
async function bind(): Promise<void> {
  const names = [...wanted.keys()]
  if (names.join() === bound) return
  bound = names.join()
  if (session) portal.close(session)
  session = undefined
  if (names.length === 0) return
  hearKeys()
  session = await portal.open()
  const shortcuts = names.map((name) => [
    name,
    {
      description: new GLib.Variant('s', wanted.get(name)!),
      preferred_trigger: new GLib.Variant('s', portalTrigger(parseAccelerator(name, false)!, isPlasma)),
    },
  ])
  // Some desktops answer that it failed although it worked, so the answer says nothing.
  await portal.ask('BindShortcuts', '(oa(sa{sv})sa{sv})', session, shortcuts, '', {})
}

function gather(): void {
  if (gathering) clearTimeout(gathering)
  gathering = setTimeout(() => {
    binding = binding.then(bind).catch((error: Error) => {
      bound = ''
      console.error(`[desktop] the desktop lends no keys: ${error.message}`)
    })
  }, GATHER_MS)
}

export const portalLendsKeys = () => portal.exists()

export async function registerAtPortal(accelerator: string, purpose: string): Promise<boolean> {
  const combination = parseAccelerator(accelerator, false)
  // The user is shown all of them: the keypad's would only repeat the digits'.
  if (!combination || combination.key.startsWith('num') || !(await portal.exists())) return false
  wanted.set(accelerator, purpose)
  gather()
  return true
}

export function unregisterAtPortal(accelerators: readonly string[]): void {
  for (const accelerator of accelerators) wanted.delete(accelerator)
  gather()
}

export const isHeldAtPortal = (accelerator: string) => wanted.has(accelerator)
