import { expect, test } from 'vitest'
import { E2EE_RECOVERY_CLIP } from '../../../packages/shared/recovery-clip.ts'
import { unprovenHash } from '../../../packages/shared/unproven-clips.ts'
import { installBridgeHere, PageCore } from '../../../test/page-core.ts'
import { sampleClips } from '../../../test/sample-library.ts'
import { useAppStore } from '../../store/app-store.ts'
import { viewOf } from '../clips/shelf-view.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { followQuickPasteOrder, quickPasteIds } from './quick-paste-order.ts'

test('the keys paste the cards on show, and behind a hidden shelf those that it opens with next', () => {
  const core = new PageCore()
  installBridgeHere(core)
  const { setOverlayVisible, setSettings, prependItem, setSelectedCollectionId, setSearchQuery } =
    useAppStore.getState()
  const clips = sampleClips(12)
  const show = (items = clips) => useAppStore.setState((state) => ({ items, shownView: viewOf(state).signature }))
  const stop = followQuickPasteOrder()
  const orders = () => core.callsOf('quickPaste:syncVisibleOrder').map(([ids]) => ids)

  setSettings({ ...core.settings, quickPasteEnabled: false })
  show()
  setOverlayVisible(true)
  expect(orders()).toEqual([])
  setSettings({ ...core.settings, quickPasteEnabled: true })
  const shown = clips.slice(0, 10).map(({ id }) => id)
  expect(orders()).toEqual([shown])

  // The core has another order, in which a clip that was pinned stands first.
  setOverlayVisible(false)
  expect(orders()).toHaveLength(1)
  prependItem({ ...clips[0]!, id: 'copied', createdAt: Date.now() + 1000 })
  expect(orders().slice(1)).toEqual([['copied', ...shown.slice(0, 9)]])

  // Another tab stays, a search does not.
  setSelectedCollectionId('links')
  show(clips.slice(3, 4))
  setOverlayVisible(true)
  setOverlayVisible(false)
  expect(orders().at(-1)).toEqual(['clip-3'])
  setOverlayVisible(true)
  setSearchQuery('bread')
  show(clips.slice(5, 6))
  expect(orders().at(-1)).toEqual(['clip-5'])
  setOverlayVisible(false)
  expect(orders().at(-1)).toEqual([])

  // The settings can give the keys to the pinned clips instead.
  setSearchQuery('')
  show(clips.map((clip, place) => ({ ...clip, isPinned: place > 5 })))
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
