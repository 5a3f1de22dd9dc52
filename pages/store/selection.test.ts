import { expect, test } from 'vitest'
import { sampleClips } from '../../test/sample-library.ts'
import { useAppStore } from './app-store.ts'
import { afterClick, clipsToUse, selectedIdOf } from './selection.ts'

const CTRL = { multi: true, range: false }
const SHIFT = { multi: false, range: true }
const PLAIN = { multi: false, range: false }

const shelf = { ...useAppStore.getInitialState(), items: sampleClips(6) }

test.each([
  ['Ctrl+click on two cards marks these two', null, [['clip-3', CTRL] as const, ['clip-5', CTRL] as const], ['3', '5']],
  ['Ctrl+click adds to the clip that was chosen', 'clip-2', [['clip-4', CTRL] as const], ['2', '4']],
  [
    'what was chosen and is no longer listed stays out',
    'gone',
    [['clip-3', CTRL] as const, ['clip-4', CTRL] as const],
    ['3', '4'],
  ],
  [
    'a card taken out leaves the last one selected',
    null,
    [['clip-3', CTRL] as const, ['clip-4', CTRL] as const, ['clip-4', CTRL] as const],
    ['3'],
  ],
  [
    'what was marked and unmarked counts no more',
    null,
    [['clip-3', CTRL] as const, ['clip-3', CTRL] as const, ['clip-4', CTRL] as const],
    ['4'],
  ],
  ['Shift+click goes from the card that the shelf opened on', null, [['clip-2', SHIFT] as const], ['0', '1', '2']],
  ['a plain click forgets the others', 'clip-1', [['clip-3', CTRL] as const, ['clip-5', PLAIN] as const], ['5']],
])('%s', (_what, chosenId, clicks, used) => {
  const state = clicks.reduce((before, [id, keys]) => ({ ...before, ...afterClick(before, id, keys) }), {
    ...shelf,
    chosenId,
  })
  expect(clipsToUse(state)).toEqual(used.map((number) => `clip-${number}`))
})

test('what arrives is selected until the user has chosen a clip', () => {
  const arrived = { ...shelf.items[0]!, id: 'new' }
  const after = (chosenId: string | null) => selectedIdOf({ ...shelf, chosenId, items: [arrived, ...shelf.items] })
  expect([after(null), after('clip-2')]).toEqual(['new', 'clip-2'])
})

test('whoever goes on from a single marked clip leaves its mark behind, but not those of several', () => {
  const { getState, setState } = useAppStore
  const marksAfter = (...ids: string[]) => {
    setState({ ...shelf, selectedIds: new Set(ids) })
    getState().setChosenId('clip-4')
    return [...getState().selectedIds]
  }
  expect([marksAfter('clip-3'), marksAfter('clip-2', 'clip-3')]).toEqual([[], ['clip-2', 'clip-3']])
})
