import { beforeEach, expect, it, vi } from 'vitest'
import { until } from '../../../test/until.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { SharedClipboard } from '../../capture/clipboard/shared-clipboard.ts'
import { updateSettings } from '../../core/settings-store.ts'
import { CurrentClip } from './current-clip.ts'
import { TriggerBuffer } from './expansion-triggers.ts'
import { PasteTurns } from './paste-turns.ts'
import { createTextExpansion } from './text-expansion.ts'

emptyDataFolder()

const snippets = [
  { trigger: 'ig', body: 'short' },
  { trigger: ' sig ', body: 'Best regards' },
  { trigger: '.sig', body: 'dotted' },
  { trigger: 'two words', body: 'never' },
]

it.each([
  ['sig', 'Best regards'],
  ['xsig', undefined],
  ['(sig', 'Best regards'],
  ['.sig', 'dotted'],
  ['sign', undefined],
])('reads %s as the trigger of %s', (typed, body) => {
  const buffer = new TriggerBuffer()
  buffer.setTriggers(snippets)
  for (const character of typed) buffer.type(character)
  expect(buffer.take()?.body).toBe(body)
  expect(buffer.take()).toBeNull()
})

const LETTERS: Record<string, number> = { s: 31, i: 23, g: 34, j: 36, '\b': 14, ' ': 57, '\t': 15, '\n': 28 }

beforeEach(() => {
  updateSettings({ osTextExpansion: true })
})

async function typeInto(text: string, between?: (desktop: ReturnType<typeof createMemoryDesktop>) => void) {
  const desktop = createMemoryDesktop()
  const pasteAutomation = { simulatePaste: vi.fn() }
  const library = { listSnippets: () => snippets.map((snippet) => ({ ...snippet, id: '', name: '' }) as never) }
  const clipboard = new SharedClipboard(desktop.clipboard)
  const pasteTurns = new PasteTurns(desktop.keyboard)
  const currentClip = new CurrentClip()
  currentClip.setCurrentClipboardId('copied-before')
  createTextExpansion({ desktop, library, clipboard, pasteAutomation, pasteTurns, currentClip }).syncTextExpansion()
  await until(() => expect(desktop.calls.made.some(({ name }) => name.endsWith('startHook'))).toBe(true))
  const modifiers = { shift: false, control: false, alt: false, meta: false, isOurs: false }
  for (const character of text) {
    desktop.keyboard.emit('keydown', { code: LETTERS[character]!, character: '', ...modifiers })
    if (character === 'i') between?.(desktop)
  }
  return { desktop, pasteAutomation, currentClip }
}

it('erases the trigger with its end and pastes the body with it', async () => {
  const { desktop, pasteAutomation, currentClip } = await typeInto('sij\bg ')
  await until(() => expect(pasteAutomation.simulatePaste).toHaveBeenCalledWith({ erased: 4 }))
  const snapshot = await desktop.clipboard.snapshot()
  await desktop.clipboard.load(snapshot, ['text/plain'])
  expect(snapshot.text()).toBe('Best regards ')
  expect(currentClip.getCurrentClipboardId()).toBeNull()
})

it('leaves alone what is typed into our own windows, or on a keyboard of another script', async () => {
  const { desktop, pasteAutomation } = await typeInto('')
  const key = { shift: false, control: false, alt: false, meta: false, isOurs: false }
  const cyrillic = { s: 'ы', i: 'ш', g: 'п', ' ': ' ' }
  for (const [letter, character] of Object.entries(cyrillic))
    desktop.keyboard.emit('keydown', { ...key, code: LETTERS[letter]!, character })
  for (const letter of 'sig ')
    desktop.keyboard.emit('keydown', { ...key, code: LETTERS[letter]!, character: letter, isOurs: true })
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(pasteAutomation.simulatePaste).not.toHaveBeenCalled()
})

it('forgets what was typed before a click', async () => {
  const { pasteAutomation } = await typeInto('sig ', (desktop) => desktop.keyboard.emit('mousedown'))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(pasteAutomation.simulatePaste).not.toHaveBeenCalled()
})
