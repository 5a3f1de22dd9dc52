import type Gdk from 'gi://Gdk?version=3.0'
import type Gtk from 'gi://Gtk?version=3.0'
import { ask } from './ask-tool.ts'

/** All keys go up for the X server when the keyboard leaves a window, which the window hears a moment later. */
const LEFT_MS = 20

/** Until the server knows which keys are down when a window gets the keyboard. It repeats none of them so soon. */
const ENTERED_MS = 50
const DEVICE_STATES = 'xinput list --id-only | xargs -n 1 xinput query-state'

/** The key of the last shortcut that was not up in time, by its number at the X server. */
let expected: number | undefined
let stuck: number | undefined
let isUp = false

/**
 * GNOME tells its X server which keys are down when a window there gets the keyboard, but not that the key of a shortcut
 * went up again before Control and Shift: the server would go on typing it into the window that the shortcut opens.
 */
export function expectStuck(keycode: number): void {
  expected = keycode
  isUp = false
}

/** The desktop does not tell of all keys that go up in time. */
async function findStuck(): Promise<void> {
  if (expected === undefined) return
  await new Promise((resolve) => setTimeout(resolve, ENTERED_MS))
  const keys = await ask('sh', '-c', DEVICE_STATES)
  stuck = keys.includes(`key[${expected}]=down`) ? expected : undefined
}

/** The key went up, and the server was not told. */
export function goesUp(): void {
  isUp = true
}

const isStuck = (event: Gdk.EventKey) => (event as unknown as Gdk.Event).get_keycode()[1] === stuck

/** Keeps the stuck key out of a window. The first time that the user types it there only shows when it goes up. */
export function ignoreStuck(frame: Gtk.Window): void {
  frame.connect('focus-in-event', () => {
    void findStuck().catch(() => {})
    return false
  })
  frame.connect('key-press-event', (_frame, event) => isStuck(event))
  frame.connect('key-release-event', (_frame, event) => {
    if (!isStuck(event)) return false
    const typed = String(stuck)
    stuck = undefined
    if (isUp) setTimeout(() => frame.is_active && void ask('xdotool', 'key', typed).catch(() => {}), LEFT_MS)
    return false
  })
}
