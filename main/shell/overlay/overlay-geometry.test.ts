import { describe, expect, it } from 'vitest'
import { offScreen, panelBounds, shelfBounds, type ShelfSettings, wholeBounds } from './overlay-geometry.ts'

const AREA = { x: 0, y: 0, width: 1440, height: 900 }
const DISPLAY = { id: 1, bounds: AREA, workArea: AREA }
const place = ({ width, height, x, y }: { width: number; height: number; x: number; y: number }) =>
  `${width}×${height} at ${x},${y}`
const vertical: ShelfSettings = { shelfLayout: 'vertical' }

describe('the shelf', () => {
  it.each<[string, ShelfSettings, string]>([
    ['lies along the bottom', {}, '1152×378 at 144,522'],
    ['stands at the right', vertical, '312×720 at 1128,90'],
    ['stands at the left', { ...vertical, shelfSide: 'left' }, '312×720 at 0,90'],
    ['is lower with small cards', { cardSize: 'small' }, '1152×310 at 144,590'],
    ['is lower with medium cards', { cardSize: 'medium' }, '1152×342 at 144,558'],
    ['takes a size that makes no sense for large', { cardSize: 'toString' as 'large' }, '1152×378 at 144,522'],
    ['takes no length for the usual one', { shelfSizePercent: 0 }, '1152×378 at 144,522'],
    ['is never too short', { shelfSizePercent: 30 }, '720×378 at 360,522'],
    ['is never too long', { shelfSizePercent: 120 }, '1368×378 at 36,522'],
  ])('%s', (_name, settings, expected) => expect(place(shelfBounds(settings, AREA))).toBe(expected))

  it('keeps to the work area of a display left of the primary one', () => {
    const left = { x: -1280, y: 25, width: 1280, height: 775 }
    expect(place(shelfBounds({}, left))).toBe('1024×378 at -1152,422')
    expect(place(shelfBounds({ ...vertical, shelfSide: 'left' }, left))).toBe('312×620 at -1280,103')
    expect(place(shelfBounds({}, { x: 0, y: 14, width: 512, height: 286 }))).toBe('410×286 at 51,14')
  })

  it.each<[ShelfSettings, string]>([
    [{}, '1152×378 at 144,900'],
    [vertical, '312×720 at 1440,90'],
    [{ ...vertical, shelfSide: 'left' }, '312×720 at -312,90'],
  ])('slides in from just beyond its edge', (settings, expected) =>
    expect(place(offScreen(shelfBounds(settings, AREA), settings, DISPLAY))).toBe(expected),
  )

  it('never slides over another display', () => {
    const area = { ...AREA, x: 1440 }
    const displays = [DISPLAY, { id: 2, bounds: area, workArea: area }]
    const goesTo = (settings: ShelfSettings) =>
      place(offScreen(shelfBounds(settings, AREA), settings, DISPLAY, displays))
    expect(goesTo(vertical)).toBe('312×720 at 1128,90')
    expect(goesTo({ ...vertical, shelfSide: 'left' })).toBe('312×720 at -312,90')
    expect(goesTo({})).toBe('1152×378 at 144,900')
  })
})

it.each([
  ['onboarding', {}, AREA, '1152×792 at 144,54'],
  ['onboarding', vertical, AREA, '560×792 at 440,54'],
  ['onboarding', vertical, { ...AREA, width: 700 }, '504×792 at 98,54'],
  ['settings', {}, AREA, '1152×738 at 144,162'],
  ['settings', vertical, AREA, '312×810 at 1128,45'],
  ['ai', {}, AREA, '760×680 at 340,110'],
  ['ai', vertical, { ...AREA, width: 800, height: 600 }, '656×468 at 72,66'],
] as const)('places the %s panel', (kind, settings, area, expected) =>
  expect(place(panelBounds(kind, settings, area))).toBe(expected),
)

it('rounds places to whole points and refuses impossible ones', () => {
  expect(wholeBounds({ x: -0.5, y: 569.25, width: 10.5, height: 3 })).toEqual({ x: -0, y: 569, width: 11, height: 3 })
  expect(wholeBounds({ x: 0, y: 0, width: 0, height: 3 })).toBeNull()
  expect(wholeBounds({ x: Number.NaN, y: 0, width: 9, height: 3 })).toBeNull()
})
