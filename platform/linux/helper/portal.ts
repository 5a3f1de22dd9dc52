import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'

Gio._promisify(Gio.DBusConnection.prototype, 'call')

/** What the package's desktop entry is called by. */
export const APP_ID = 'com.brennavik.vellumate'
const NAME = 'org.freedesktop.portal.Desktop'
const PATH = '/org/freedesktop/portal/desktop'
const ANSWER_MS = 3000
/** The program's start waits for this: on some desktops the portals come up late, or hang. */
const INTRODUCTION_MS = 1000

/** Whether the user works under Wayland, wherever our own windows are. */
export const isWaylandSession = Boolean(GLib.getenv('WAYLAND_DISPLAY'))

const desktop = GLib.getenv('XDG_CURRENT_DESKTOP') ?? ''
export const isPlasma = /\bKDE\b/.test(desktop)
export const isGnome = /\bGNOME\b/.test(desktop)

async function call(face: string, method: string, args: GLib.Variant, limit = ANSWER_MS): Promise<unknown[]> {
  const { NONE } = Gio.DBusCallFlags
  const answer = await Gio.DBus.session.call(NAME, PATH, face, method, args, null, NONE, limit, null)
  return answer.recursiveUnpack() as unknown[]
}

/** Shortly after log-in a portal may only be late; asked about each key, a silent one would hold up the start. */
const ASK_AGAIN_MS = 4000

let named: Promise<boolean> | undefined
let isKnown = false
/** Whether the portals know us by our own name. */
export const isKnownByName = () => isKnown

/**
 * Tells the portals who we are, which has to come before everything else that is asked of them. False while they are
 * silent.
 */
export function introduce(): Promise<boolean> {
  const who = new GLib.Variant('(sa{sv})', [APP_ID, {}])
  return (named ??= isWaylandSession
    ? call('org.freedesktop.host.portal.Registry', 'Register', who, INTRODUCTION_MS).then(
        () => (isKnown = true),
        (error: GLib.Error) => {
          const isSilent = error.matches(Gio.io_error_quark(), Gio.IOErrorEnum.TIMED_OUT)
          if (isSilent) setTimeout(() => (named = undefined), ASK_AGAIN_MS)
          // Older portals find it out by themselves; without an installed entry nobody knows us.
          return !isSilent
        },
      )
    : Promise.resolve(true))
}

let lastToken = 0
const text = (value: string) => new GLib.Variant('s', value)

/** One of the things that a desktop does for programs once its user has agreed, such as "GlobalShortcuts". */
export class Portal {
  readonly #face: string
  #there: Promise<boolean> | undefined

  constructor(name: string) {
    this.#face = `org.freedesktop.portal.${name}`
  }

  /** Whether this desktop has it. */
  exists(): Promise<boolean> {
    return (this.#there ??= this.#look())
  }

  async #look(): Promise<boolean> {
    const args = new GLib.Variant('(ss)', [this.#face, 'version'])
    const isThere =
      (await introduce()) &&
      (await call('org.freedesktop.DBus.Properties', 'Get', args).then(
        () => true,
        () => false,
      ))
    if (!isThere) setTimeout(() => (this.#there = undefined), ASK_AGAIN_MS)
    return isThere
  }

  tell(method: string, signature: string, ...args: unknown[]): Promise<unknown[]> {
    return call(this.#face, method, new GLib.Variant(signature, args as never))
  }

  hear(signal: string, heard: (args: unknown[]) => void): void {
    const { NONE } = Gio.DBusSignalFlags
    Gio.DBus.session.signal_subscribe(NAME, this.#face, signal, PATH, null, NONE, (...[, , , , , args]) =>
      heard(args.recursiveUnpack() as unknown[]),
    )
  }

  /**
   * Asks for something that the user may have to allow, which takes as long as it takes. The last argument is for options.
   * Answers with what was granted, and with 0 when all went well.
   */
  async ask(
    method: string,
    signature: string,
    ...args: [...unknown[], Record<string, GLib.Variant>]
  ): Promise<{ code: number; results: Record<string, unknown> }> {
    const token = `vellumate${++lastToken}`
    const sender = Gio.DBus.session.get_unique_name()!.slice(1).replaceAll('.', '_')
    const request = `${PATH}/request/${sender}/${token}`
    const answer = new Promise<{ code: number; results: Record<string, unknown> }>((resolve) => {
      const heard = Gio.DBus.session.signal_subscribe(
        NAME,
        'org.freedesktop.portal.Request',
        'Response',
        request,
        null,
        Gio.DBusSignalFlags.NONE,
        (...[, , , , , response]) => {
          Gio.DBus.session.signal_unsubscribe(heard)
          const [code, results] = response.recursiveUnpack() as [number, Record<string, unknown>]
          resolve({ code, results })
        },
      )
    })
    const options = { ...(args.pop() as Record<string, GLib.Variant>), handle_token: text(token) }
    await this.tell(method, signature, ...args, options)
    return answer
  }

  /**
   * A connection to the portal that lasts until it is closed; returns its name. Some desktops remember what they granted
   * by the name wished for.
   */
  async open(name = `vellumate${++lastToken}`): Promise<string> {
    const options = { session_handle_token: text(name) }
    const { code, results } = await this.ask('CreateSession', '(a{sv})', options)
    if (code !== 0) throw new Error(`${this.#face} refused a session`)
    return results.session_handle as string
  }

  async close(session: string): Promise<void> {
    const face = 'org.freedesktop.portal.Session'
    const { NONE } = Gio.DBusCallFlags
    await Gio.DBus.session
      .call(NAME, session, face, 'Close', null, null, NONE, ANSWER_MS, null)
      .catch((error: Error) => console.warn(`[desktop] a session stays open: ${error.message}`))
  }
}
