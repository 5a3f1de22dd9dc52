import Gdk from 'gi://Gdk?version=3.0'
import GLib from 'gi://GLib?version=2.0'
import type { PressedKey } from '../protocol.ts'
import type { Page } from './page.ts'

const ENTER = ['Return', 'KP_Enter', 'ISO_Enter'].map((name) => Gdk.keyval_from_name(name))
/** More than anybody types until a page knows what Enter means. */
const REMEMBERED_KEYS = 50
/** Runs once all keys are dealt with, but before anything is drawn. */
const AFTER_EVENTS = 100

/** What was pressed since the last Enter. */
let behind: Gdk.Event[] = []
let isChoosing = false
/** Where the last key was pressed. */
let typedIn: Page | undefined

/**
 * From Enter on a clip, what is typed is for the program in front. The page hears of Enter a moment late, and says then
 * that it chooses; it leaves alone what has reached it by then.
 */
export function keepTypedAhead(page: Page): void {
  page.view.connect('key-press-event', (_view, event) => {
    const key = (event as unknown as Gdk.Event).copy()
    typedIn = page
    if (!isChoosing && ENTER.includes(key.get_keyval()[1])) behind = []
    else behind = [...behind, key].slice(-REMEMBERED_KEYS)
    return isChoosing
  })
  page.hear('choosing', (text) => {
    const wasChoosing = isChoosing
    isChoosing = text === 'true'
    // Nothing was chosen after all.
    if (wasChoosing && !isChoosing) for (const key of behind.splice(0)) page.view.event(key)
  })
}

/** The keys that were typed behind the choice until now. They are no longer the page's. */
export async function takeTypedAhead(): Promise<PressedKey[]> {
  Gdk.Display.get_default()!.sync()
  await new Promise<void>((resolve) => {
    GLib.idle_add(AFTER_EVENTS, () => {
      resolve()
      return GLib.SOURCE_REMOVE
    })
  })
  // A page that chooses says so first here, and then to the core: by its answer, this has been heard.
  if (!isChoosing && behind.length > 0) await typedIn?.evaluate('0').catch(() => {})
  if (!isChoosing) return []
  return behind.splice(0).map((key) => ({ keycode: key.get_keycode()[1], buttons: Number(key.get_state()[1]) & 0xff }))
}
