import GLib from 'gi://GLib?version=2.0'
import type { PasteAnswer, PasteKeys } from '../../keyboard.ts'
import { clipboardSerial } from './clipboard.ts'
import { explain } from './dialogs.ts'
import { keyCode } from './keys.ts'
import { hasLayers } from './layers.ts'
import { isGnome, isPlasma, Portal } from './portal.ts'
import { areCaught } from './shortcut-keys.ts'

const KEYBOARD = 1
const UNTIL_REVOKED = 2
const PRESSED = 1
const RELEASED = 0
/** Control, Shift, Alt and Windows keys, left and right, as the kernel counts keys. */
const MODIFIERS = [29, 97, 42, 54, 56, 100, 125, 126]
const CONTROL = 29
const SHIFT = 42
const INSERT = 110
/** Until the question is gone and the window before it has the keyboard again. */
const AFTER_QUESTION_MS = 400
/** GNOME loses the keys that come sooner from a keyboard that was just opened. */
const NEW_KEYBOARD_MS = 200
/** Answers sooner than this were no user's. */
const ASKED_MS = 1000

const portal = new Portal('RemoteDesktop')

/** Desktops ask for this in words that name neither keys nor pasting. */
const QUESTION = isGnome
  ? 'GNOME asks so in the window “Remote Desktop”: switch on “Allow Remote Interaction” there, then press “Share”.'
  : isPlasma && 'Plasma asks so in the window “Remote control requested”: press “Share” there.'

interface Keyboard {
  session: string
  /** The next one opens without a question. */
  isRemembered: boolean
}

let keyboard: Promise<Keyboard | undefined> | undefined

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

async function openKeyboard(): Promise<Keyboard | undefined> {
  if (!(await portal.exists())) return undefined
  const session = await portal.open()
  const token = readToken()
  const wish = { types: number(KEYBOARD), persist_mode: number(UNTIL_REVOKED) }
  const options = token ? { ...wish, restore_token: new GLib.Variant('s', token) } : wish
  await portal.ask('SelectDevices', '(oa{sv})', session, options)
  const began = Date.now()
  const answer = portal.ask('Start', '(osa{sv})', session, '', {})
  if (QUESTION && !token) void explain('may it paste for you?', QUESTION, answer)
  const { code, results } = await answer
  if (code !== 0) return undefined
  if (results.restore_token) GLib.file_set_contents_full(tokenFile(), results.restore_token as string, 0, 0o600)
  const wasAsked = Date.now() - began > ASKED_MS
  await new Promise((resolve) => setTimeout(resolve, wasAsked ? AFTER_QUESTION_MS : NEW_KEYBOARD_MS))
  return { session, isRemembered: Boolean(results.restore_token) }
}

async function press({ session }: Keyboard, keys: readonly [code: number, state: number][]): Promise<void> {
  for (const [code, state] of keys) await portal.tell('NotifyKeyboardKeycode', '(oa{sv}iu)', session, {}, code, state)
}

async function pressKeys(opened: Keyboard, keys: PasteKeys): Promise<void> {
  const [modifier, key] = keys === 'Control+V' ? [CONTROL, keyCode('V')] : [SHIFT, INSERT]
  // Keys of our own shortcut may still be down, and would make another one of these.
  await press(
    opened,
    MODIFIERS.map((code) => [code, RELEASED]),
  )
  await press(opened, [
    [modifier, PRESSED],
    [key, PRESSED],
    [key, RELEASED],
    [modifier, RELEASED],
  ])
}

/**
 * Pastes in the program in front. False when the desktop or its user does not let us; a refusal holds until the next
 * start.
 */
export async function pressPaste(keys: PasteKeys): Promise<PasteAnswer> {
  const wasOpen = keyboard !== undefined
  const began = Date.now()
  const chosen = clipboardSerial()
  const patience = new Promise<undefined>((resolve) => setTimeout(resolve, ASKED_MS))
  keyboard ??= openKeyboard().catch((error: Error) => {
    console.warn(`[desktop] no keys can be pressed: ${error.message}`)
    return undefined
  })
  // While the user is asked one paste waits. Others would land together with it, in whatever window is in front then.
  const opened = await (wasOpen ? Promise.race([keyboard, patience]) : keyboard)
  if (!opened) return false
  if (Date.now() - began > ASKED_MS && clipboardSerial() !== chosen) return 'outdated'
  let isHeld: boolean
  try {
    isHeld = await areCaught(() => pressKeys(opened, keys))
  } catch (error) {
    // The user, or a desktop that restarted, has closed it.
    keyboard = undefined
    if (wasOpen) return pressPaste(keys)
    throw error
  }
  if (isHeld) return 'held'
  // GNOME shows a sign as long as the keyboard is open, Plasma a notice whenever one is opened.
  if (!hasLayers() && opened.isRemembered) {
    void portal.close(opened.session)
    keyboard = undefined
  }
  return true
}
