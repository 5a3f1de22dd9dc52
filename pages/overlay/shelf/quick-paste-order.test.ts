import { expect, test } from 'vitest'
import { E2EE_RECOVERY_CLIP } from '../../../packages/shared/recovery-clip.ts'
import { unprovenHash } from '../../../packages/shared/unproven-clips.ts'
import { installBridgeHere, PageCore } from '../../../test/page-core.ts'
import { sampleClips } from '../../../test/sample-library.ts'
import { useAppStore } from '../../store/app-store.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { followQuickPasteOrder, quickPasteIds } from './quick-paste-order.ts'

test('the keys paste the cards on show, and the newest clips once something was copied behind a hidden shelf', () => {
  const core = new PageCore()
  const push = installBridgeHere(core)
  const { setOverlayVisible, setSettings, setItems, prependItem } = useAppStore.getState()
  const clips = sampleClips(12)
  const stop = followQuickPasteOrder()
  const orders = () => core.callsOf('quickPaste:syncVisibleOrder').map(([ids]) => ids)

  setSettings({ ...core.settings, quickPasteEnabled: false })
  setItems(clips)
  setOverlayVisible(true)
  expect(orders()).toEqual([])
  setSettings({ ...core.settings, quickPasteEnabled: true })
  const shown = clips.slice(0, 10).map(({ id }) => id)
  expect(orders()).toEqual([shown])

  setOverlayVisible(false)
  expect(orders()).toHaveLength(1)
  prependItem({ ...clips[0]!, id: 'copied', createdAt: Date.now() + 1000 })
  prependItem({ ...clips[0]!, id: 'copied too', createdAt: Date.now() + 2000 })
  expect(orders()).toEqual([shown, []])
  setOverlayVisible(true)
  expect(orders().at(-1)).toEqual(['copied too', 'copied', ...shown.slice(0, 8)])

  // A search stays on the hidden shelf, whatever is copied.
  setItems(clips.slice(3, 4))
  setOverlayVisible(false)
  push('clipboard:new', clips[0]!)
  expect(orders().slice(-2)).toEqual([['clip-3'], []])

  // The settings can give the keys to the pinned clips instead.
  setItems(clips.map((clip, place) => ({ ...clip, isPinned: place > 5 })))
  setOverlayVisible(true)
  setSettings({ ...core.settings, quickPasteSource: 'pinned' })
  expect(orders().at(-1)).toEqual(clips.slice(6).map(({ id }) => id))
  stop()
})

test('neither a number key nor the shelf’s first Enter pastes the recovery code, or what anybody may have written', () => {
  const [first, second] = sampleClips(2)
  const code = { ...first!, id: 'code', metadata: E2EE_RECOVERY_CLIP.metadata }
  const { setItems } = useAppStore.getState()
  setItems([code])
  expect(selectedIdOf(useAppStore.getState())).toBeNull()
  const forged = { ...first!, id: 'forged', hash: unprovenHash('forged') }
  setItems([forged, code, first!, second!])
  expect(selectedIdOf(useAppStore.getState())).toBe(first!.id)
  expect(quickPasteIds([forged, code, first!, second!])).toEqual([first!.id, second!.id])
})
