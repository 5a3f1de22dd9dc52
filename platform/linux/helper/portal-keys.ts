import GLib from 'gi://GLib?version=2.0'
import { keyCode } from './keys.ts'
import { hasLayers } from './layers.ts'
import { Portal } from './portal.ts'

const KEYBOARD = 1
const UNTIL_REVOKED = 2
const PRESSED = 1
const RELEASED = 0
/** Control, Shift, Alt and Windows keys, left and right, as the kernel counts keys. */
const MODIFIERS = [29, 97, 42, 54, 56, 100, 125, 126]
const CONTROL = 29
/** Until the question is gone and the window before it has the keyboard again. */
const AFTER_QUESTION_MS = 400
/** GNOME loses the keys that come sooner from a keyboard that was just opened. */
const NEW_KEYBOARD_MS = 200
/** Answers sooner than this were no user's. */
const ASKED_MS = 1000

const portal = new Portal('RemoteDesktop')
let session: Promise<string | undefined> | undefined

/** Where the permission is kept: each start hands out a new token for the next. */
const tokenFile = () => GLib.build_filenamev([GLib.get_user_config_dir(), 'Vellumate', 'keyboard-permission'])

function readToken(): string | undefined {
  try {
    return new TextDecoder().decode(GLib.file_get_contents(tokenFile())[1])
  } catch {
    return undefined
  }
}

const number = (value: number) => new GLib.Variant('u', value)

async function openKeyboard(): Promise<string | undefined> {
  if (!(await portal.exists())) return undefined
  const opened = await portal.open()
  const token = readToken()
  const wish = { types: number(KEYBOARD), persist_mode: number(UNTIL_REVOKED) }
  const options = token ? { ...wish, restore_token: new GLib.Variant('s', token) } : wish
  await portal.ask('SelectDevices', '(oa{sv})', opened, options)
  const began = Date.now()
  const { code, results } = await portal.ask('Start', '(osa{sv})', opened, '', {})
  if (code !== 0) return undefined
  if (results.restore_token) GLib.file_set_contents_full(tokenFile(), results.restore_token as string, 0, 0o600)
  const wasAsked = Date.now() - began > ASKED_MS
  await new Promise((resolve) => setTimeout(resolve, wasAsked ? AFTER_QUESTION_MS : NEW_KEYBOARD_MS))
  return opened
}

async function press(opened: string, keys: readonly [code: number, state: number][]): Promise<void> {
  for (const [code, state] of keys) await portal.tell('NotifyKeyboardKeycode', '(oa{sv}iu)', opened, {}, code, state)
}

/**
 * Presses Control and V in the program in front. False when the desktop or its user does not let us; a refusal holds
 * until the next start.
 */
export async function pressPaste(): Promise<boolean> {
  session ??= openKeyboard().catch((error: Error) => {
    console.warn(`[desktop] no keys can be pressed: ${error.message}`)
    return undefined
  })
  const opened = await session
  if (!opened) return false
  const letter = keyCode('V')
  // Keys of our own shortcut may still be down, and would make another one of these.
  await press(
    opened,
    MODIFIERS.map((code) => [code, RELEASED]),
  )
  await press(opened, [
    [CONTROL, PRESSED],
    [letter, PRESSED],
    [letter, RELEASED],
    [CONTROL, RELEASED],
  ])
  // GNOME shows a sign as long as the session is open, Plasma a notice whenever one begins.
  if (!hasLayers()) {
    portal.close(opened)
    session = undefined
  }
  return true
}
