import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDebouncedCommit } from './debounced-commit.ts'
import { shelfActionOf, type ShelfKey } from '../shelf/shelf-keys.ts'
import { examplesFor, placeholderFrames } from './typewriter-placeholder.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('hands on one text a pause, at once when asked, and nothing that was dropped', () => {
  const commit = vi.fn()
  const typed = createDebouncedCommit(commit, 90)
  for (const text of ['a', 'ab', 'abc']) typed.schedule(text)
  vi.advanceTimersByTime(89)
  expect(commit).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  typed.schedule('abcd')
  typed.flush()
  typed.schedule('dropped')
  typed.cancel()
  vi.runAllTimers()
  expect(commit.mock.calls).toEqual([['abc'], ['abcd']])
})

test('types every example that a search can answer twice and then rests', () => {
  expect(examplesFor({ meaning: false, captions: false })).toEqual(['error from Tuesday'])
  expect(examplesFor({ meaning: true, captions: false })).toHaveLength(3)
  const examples = examplesFor({ meaning: true, captions: true })
  expect(examples).toHaveLength(6)
  const frames = [...placeholderFrames(examples)]
  expect(frames.at(0)?.after).toBeGreaterThanOrEqual(500)
  expect(frames.at(-1)?.typed).toBeNull()
  for (const example of examples) expect(frames.filter(({ typed }) => typed === example)).toHaveLength(2)
})

const NONE = { code: '', ctrlKey: false, metaKey: false, altKey: false, shiftKey: false, repeat: false }
const ctrl = { ctrlKey: true }
const command = { metaKey: true }

test.each<[key: string, held: Partial<ShelfKey>, onShelf: string | null, inSearch: string | null]>([
  [' ', {}, 'preview', null],
  ['a', {}, 'type', null],
  ['ArrowDown', {}, 'move', 'move'],
  ['Home', {}, 'go', 'go'],
  ['Enter', {}, 'enter', 'enter'],
  ['Enter', { repeat: true }, null, null],
  ['Enter', { shiftKey: true }, 'enter-plain', 'enter'],
  ['Enter', ctrl, 'enter', 'ask-ai'],
  ['c', command, 'copy', null],
  ['C', { ...ctrl, shiftKey: true }, 'copy-plain', null],
  ['Delete', {}, 'delete', null],
  ['Backspace', {}, null, null],
  ['Backspace', command, 'delete', null],
  ['z', command, 'undo-delete', null],
  ['p', ctrl, 'toggle-pin', 'toggle-pin'],
  ['p', command, null, null],
  ['D', { ...ctrl, shiftKey: true }, null, null],
  ['f', command, 'find', 'find'],
  // Another script, and a Latin keyboard on which the letter lies elsewhere.
  ['с', { ...ctrl, code: 'KeyC' }, 'copy', null],
  ['з', { ...ctrl, code: 'KeyP' }, 'toggle-pin', 'toggle-pin'],
  ['z', { ...ctrl, code: 'KeyY' }, 'undo-delete', null],
  ['y', { ...ctrl, code: 'KeyZ' }, null, null],
])('%s with %o', (key, held, onShelf, inSearch) => {
  const action = (search: boolean) =>
    shelfActionOf({ ...NONE, ...held, key }, { inSearch: search, isVertical: false })?.do ?? null
  expect([action(false), action(true)]).toEqual([onShelf, inSearch])
})
