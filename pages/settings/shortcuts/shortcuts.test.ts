import { describe, expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../packages/shared/app-settings.ts'
import { ownConflict, slotAccelerators } from './own-shortcuts.ts'
import { acceleratorParts, eventToAccelerator, type KeyPress } from './pressed-keys.ts'

/** "ctrl shift KeyV v": the held modifiers, the key's place and what it typed. */
function press(keys: string): KeyPress {
  const parts = keys.split(' ')
  const [code, key] = parts.slice(-2) as [string, string]
  const held = (name: string) => parts.slice(0, -2).includes(name)
  return { code, key, metaKey: held('meta'), ctrlKey: held('ctrl'), altKey: held('alt'), shiftKey: held('shift') }
}

test.each([
  ['ctrl shift KeyV V', 'CommandOrControl+Shift+V'],
  ['meta shift KeyV V', 'Super+Shift+V'],
  // The printed letter counts, and its place where the key prints another script.
  ['ctrl alt shift KeyZ Y', 'CommandOrControl+Alt+Shift+Y'],
  ['ctrl shift KeyV М', 'CommandOrControl+Shift+V'],
  ['ctrl shift Digit1 !', 'CommandOrControl+Shift+1'],
  ['alt shift Numpad0 0', 'Alt+Shift+num0'],
  ['alt NumpadEnter Enter', 'Alt+Enter'],
  ['ctrl ArrowUp ArrowUp', 'CommandOrControl+Up'],
  ['shift F5 F5', 'Shift+F5'],
  ['ctrl Slash -', 'CommandOrControl+-'],
  ['KeyV v', null],
  ['shift KeyV V', null],
  ['ctrl ControlLeft Control', null],
  ['ctrl OSLeft Super', null],
])('%s is recorded as %s', (keys, accelerator) => expect(eventToAccelerator(press(keys))).toBe(accelerator))

test('the key of a shortcut can be the plus sign', () => {
  expect(acceleratorParts('CommandOrControl++')).toEqual(['CommandOrControl', '+'])
})

describe('keys that the program uses already', () => {
  const settings = {
    ...DEFAULT_SETTINGS,
    globalShortcut: 'CommandOrControl+Shift+V',
    quickPasteAcceleratorPrefix: 'Control+Shift',
    pasteQueueAccelerator: 'Control+Shift+Enter',
  }
  const wanted = (accelerator: string, isMac = false) => ownConflict([accelerator], 'globalShortcut', settings, isMac)

  test('are refused by name, however they are written', () => {
    expect(wanted('CommandOrControl+Shift+1')).toMatch(/^Ctrl\+Shift\+1 is a quick paste key already\./)
    expect(wanted('CommandOrControl+Shift+num0')).toMatch('quick paste')
    expect(wanted('CommandOrControl+Shift+Return')).toMatch('pastes the next queued clip already')
    expect(wanted('CommandOrControl+V')).toMatch('pastes in every app')
    expect(wanted('Control+C')).toMatch('copies in every app')
    const slots = slotAccelerators('CommandOrControl')
    const taken = { ...settings, globalShortcut: 'Control+3' }
    expect(ownConflict(slots, 'quickPasteAcceleratorPrefix', taken, false)).toMatch(/^Ctrl\+3 opens Vellumate already/)
  })

  test('are free for their own setting, on another system, and once their feature is off', () => {
    expect(wanted('CommandOrControl+Shift+V')).toBeNull()
    expect(wanted('CommandOrControl+Shift+1', true)).toBeNull()
    const off = { ...settings, quickPasteEnabled: false }
    expect(ownConflict(['CommandOrControl+Shift+1'], 'globalShortcut', off, false)).toBeNull()
  })
})
