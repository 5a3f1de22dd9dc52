import Gio from 'gi://Gio?version=2.0'
import type GLib from 'gi://GLib?version=2.0'

Gio._promisify(Gio.DBusConnection.prototype, 'call')

const ANSWER_MS = 1000
/** For a program that may have to start first: the bus's own limit of 25 s. */
export const START_MS = -1

/** A service's name on the bus, its object and its interface. */
type BusPlace = readonly [name: string, path: string, face: string]

/** Calls a service of the user's session; fails where there is none. */
export async function callBus(
  place: BusPlace,
  method: string,
  args: GLib.Variant | null,
  limitMs = ANSWER_MS,
): Promise<unknown[]> {
  const answer = await Gio.DBus.session.call(...place, method, args, null, Gio.DBusCallFlags.NONE, limitMs, null)
  return answer.recursiveUnpack() as unknown[]
}

/**
 * Listens to a signal of any sender; machines without that bus, such as containers, are silent. `about` is the first
 * argument that a signal must have to be heard.
 */
export function hearBus(
  bus: 'session' | 'system',
  face: string,
  signal: string,
  heard: (args: unknown[]) => void,
  about: string | null = null,
): void {
  try {
    Gio.DBus[bus].signal_subscribe(
      null,
      face,
      signal,
      null,
      about,
      Gio.DBusSignalFlags.NONE,
      (_bus, _sender, _path, _face, _signal, args) => heard(args.recursiveUnpack() as unknown[]),
    )
  } catch {
    // Nobody there to listen to.
  }
}
