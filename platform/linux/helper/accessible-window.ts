import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import type { ActiveWindow } from '../../screen.ts'
import { callBus } from './bus.ts'

const ANSWER_MS = 300
/** A window that gets the keyboard back tells so a moment later. */
const LOOKS = 4
const LOOK_AGAIN_MS = 25

const REGISTRY = ['org.a11y.atspi.Registry', '/org/a11y/atspi/accessible/root'] as const
const FACE = 'org.a11y.atspi.Accessible'
const ACTIVE = 1 << 1
const OWN_PID = new Gio.Credentials().get_unix_pid()

type Place = readonly [name: string, path: string]

let connection: Promise<Gio.DBusConnection> | undefined

/** The bus on which programs describe their windows to screen readers. */
async function connect(): Promise<Gio.DBusConnection> {
  const [address] = (await callBus(['org.a11y.Bus', '/org/a11y/bus', 'org.a11y.Bus'], 'GetAddress', null)) as [string]
  const { AUTHENTICATION_CLIENT, MESSAGE_BUS_CONNECTION } = Gio.DBusConnectionFlags
  const flags = AUTHENTICATION_CLIENT | MESSAGE_BUS_CONNECTION
  return Gio.DBusConnection.new_for_address_sync(address, flags, null, null)
}

export const accessibilityBus = (): Promise<Gio.DBusConnection> => (connection ??= connect())

async function ask<Answer>(place: Place, face: string, method: string, args: GLib.Variant | null = null) {
  const bus = await accessibilityBus()
  const answer = await bus.call(...place, face, method, args, null, Gio.DBusCallFlags.NONE, ANSWER_MS, null)
  return (answer.recursiveUnpack() as [Answer])[0]
}

const nameOf = (place: Place) =>
  ask<string>(place, 'org.freedesktop.DBus.Properties', 'Get', new GLib.Variant('(ss)', [FACE, 'Name']))

/** The window with the keyboard, if it is this program's. */
async function activeOf(program: Place): Promise<ActiveWindow | null> {
  for (const window of await ask<Place[]>(program, FACE, 'GetChildren')) {
    const [state = 0] = await ask<number[]>(window, FACE, 'GetState')
    if ((state & ACTIVE) === 0) continue
    const owner = new GLib.Variant('(s)', [program[0]])
    const bus = ['org.freedesktop.DBus', '/org/freedesktop/DBus'] as const
    const pid = await ask<number>(bus, 'org.freedesktop.DBus', 'GetConnectionUnixProcessID', owner)
    // Others see ours for themselves, at the X server.
    return pid === OWN_PID ? null : { pid, program: await nameOf(program), title: await nameOf(window) }
  }
  return null
}

/** GNOME tells nobody which window is in front, but most of its programs tell screen readers. */
export async function accessibleWindow(): Promise<ActiveWindow | null> {
  try {
    for (let look = 0; look < LOOKS; look++) {
      if (look > 0) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))
      const programs = await ask<Place[]>(REGISTRY, FACE, 'GetChildren')
      const found = await Promise.all(programs.map((program) => activeOf(program).catch(() => null)))
      const active = found.find(Boolean)
      if (active) return active
    }
  } catch {
    connection = undefined
  }
  return null
}
