import { afterEach, expect, test } from 'vitest'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { toClip, type Sample } from '../../../test/sample-library.ts'
import {
  CLIP_DRAG_MIME_LEGACY,
  endClipDrag,
  htmlAndPlainForClipDrag,
  idsForClipDrag,
  isClipDrag,
  readClipDragIds,
  selectionIsFileDrag,
  writeClipDragIds,
} from './clip-drag.ts'

afterEach(endClipDrag)

const clip = (sample: Partial<Sample>, place = 0): ClipboardListItem => toClip({ ago: 1, ...sample }, place)

/** What a page sees of a drag: the types while it passes, the data at the drop. */
function dragOf(data: Record<string, string> = {}) {
  const transfer = {
    get types() {
      return Object.keys(data)
    },
    getData: (type: string) => data[type] ?? '',
    setData: (type: string, value: string) => void (data[type] = value),
  }
  return transfer as unknown as DataTransfer
}

test('a card of the selection takes it along in its order, any other goes alone', () => {
  expect(idsForClipDrag('a', new Set(['c', 'a']))).toEqual(['c', 'a'])
  expect(idsForClipDrag('d', new Set(['c', 'a']))).toEqual(['d'])
})

test('only pictures and files leave as files', () => {
  const items = [clip({ type: 'image' }, 0), clip({ type: 'file' }, 1), clip({}, 2)]
  expect(selectionIsFileDrag(['clip-0', 'clip-1'], items)).toBe(true)
  expect(selectionIsFileDrag(['clip-0', 'clip-2'], items)).toBe(false)
  expect(selectionIsFileDrag(['clip-0', 'not loaded'], items)).toBe(false)
})

test.each<[string, Partial<Sample>[], { html: string; plain: string }]>([
  [
    'texts',
    [{ content: 'a<b & c' }, { content: 'second' }, { content: '' }],
    { html: '<p>a&lt;b &amp; c</p><p>second</p>', plain: 'a<b & c\n\nsecond' },
  ],
  [
    'a table that came without its text',
    [{ type: 'html', content: '<td>Anna</td><td>R&amp;D</td>' }],
    { html: '<td>Anna</td><td>R&amp;D</td>', plain: 'Anna R&D' },
  ],
  [
    'attachment lines, which are no text',
    [{ type: 'html', content: '<img>', metadata: { plainText: '📎 plan.pdf' } }],
    { html: '<img>', plain: '' },
  ],
  [
    'a picture on the web',
    [{ type: 'image', content: '', metadata: { thumbnail: 'https://a.org/b.png' } }],
    { html: '', plain: '' },
  ],
  [
    'a drawing, whose address holds quotes',
    [{ type: 'image', content: '', metadata: { thumbnail: 'data:image/svg+xml,<svg onload="x">' } }],
    { html: '<p><img src="data:image/svg+xml,&lt;svg onload=&quot;x&quot;&gt;"></p>', plain: '' },
  ],
])('other applications get %s', (_case, samples, expected) => {
  expect(htmlAndPlainForClipDrag(samples.map((sample) => clip(sample)))).toEqual(expected)
})

test('a drop target knows clips, also those dragged as files, and nothing else', () => {
  const drag = dragOf()
  writeClipDragIds(drag, ['a', 'b'])
  expect([isClipDrag(dragOf()), readClipDragIds(dragOf())]).toEqual([true, ['a', 'b']])
  endClipDrag()
  expect([isClipDrag(drag), readClipDragIds(drag)]).toEqual([true, ['a', 'b']])
  expect([isClipDrag(dragOf({ Files: '' })), readClipDragIds(null)]).toEqual([false, null])
  for (const payload of ['[1,2]', 'no list', '{}']) {
    expect(readClipDragIds(dragOf({ [CLIP_DRAG_MIME_LEGACY]: payload }))).toBeNull()
  }
})
