/** Where the overlay's window stands: the shelf along an edge of the screen, or one of its panels. */
import { CARD_SIZES, type CardSize } from '../../../packages/shared/app-constants.ts'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import { horizontalShelfHeight, verticalSidebarWidth } from '../../../packages/shared/shelf-rules.ts'
import type { Bounds, Display } from '../../../platform/screen.ts'

export type ShelfSettings = Partial<Pick<AppSettings, 'shelfLayout' | 'shelfSide' | 'shelfSizePercent' | 'cardSize'>>
export type PanelKind = 'settings' | 'onboarding' | 'ai'

const DEFAULT_PERCENT = 80
const LEAST_PERCENT = 50
const MOST_PERCENT = 95

const isVertical = ({ shelfLayout }: ShelfSettings) => shelfLayout === 'vertical'
const cardSizeOf = ({ cardSize }: ShelfSettings): CardSize =>
  cardSize && Object.hasOwn(CARD_SIZES, cardSize) ? cardSize : 'large'

/** How much of its screen edge the shelf spans, from 0 to 1. */
function lengthRatio({ shelfSizePercent }: ShelfSettings): number {
  const percent = Number(shelfSizePercent) || DEFAULT_PERCENT
  return Math.min(MOST_PERCENT, Math.max(LEAST_PERCENT, percent)) / 100
}

const centredX = ({ x, width }: Bounds, own: number) => x + Math.round((width - own) / 2)
const centredY = ({ y, height }: Bounds, own: number) => y + Math.round((height - own) / 2)

export function shelfBounds(settings: ShelfSettings, workArea: Bounds): Bounds {
  if (isVertical(settings)) {
    const width = verticalSidebarWidth(cardSizeOf(settings))
    const height = Math.round(workArea.height * lengthRatio(settings))
    const x = settings.shelfSide === 'left' ? workArea.x : workArea.x + workArea.width - width
    return { width, height, x, y: centredY(workArea, height) }
  }
  const width = Math.round(workArea.width * lengthRatio(settings))
  // Large text leaves a small screen with fewer points than that, and the search must not be beyond its upper edge.
  const height = Math.min(horizontalShelfHeight(cardSizeOf(settings)), workArea.height)
  return { width, height, x: centredX(workArea, width), y: workArea.y + workArea.height - height }
}

function onboardingBounds(settings: ShelfSettings, workArea: Bounds): Bounds {
  const shelf = shelfBounds(settings, workArea)
  const height = Math.min(Math.round(0.88 * workArea.height), 880)
  const y = centredY(workArea, height)
  if (!isVertical(settings)) return { width: shelf.width, height, x: shelf.x, y }
  const width = Math.min(Math.max(560, shelf.width), Math.round(0.72 * workArea.width))
  return { width, height, x: centredX(workArea, width), y }
}

function settingsBounds(settings: ShelfSettings, workArea: Bounds): Bounds {
  const { x, width } = shelfBounds(settings, workArea)
  if (isVertical(settings)) {
    const height = Math.min(Math.round(0.9 * workArea.height), 820)
    return { width, height, x, y: centredY(workArea, height) }
  }
  const height = Math.min(Math.round(0.82 * workArea.height), 760)
  return { width, height, x, y: workArea.y + workArea.height - height }
}

function aiBounds(_settings: ShelfSettings, workArea: Bounds): Bounds {
  const width = Math.min(760, Math.round(0.82 * workArea.width))
  const height = Math.min(680, Math.round(0.78 * workArea.height))
  return { width, height, x: centredX(workArea, width), y: centredY(workArea, height) }
}

const PANEL_BOUNDS = { settings: settingsBounds, onboarding: onboardingBounds, ai: aiBounds }

export function panelBounds(kind: PanelKind, settings: ShelfSettings, workArea: Bounds): Bounds {
  return PANEL_BOUNDS[kind](settings, workArea)
}

const overlap = (one: Bounds, other: Bounds) =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height

/**
 * The same window just beyond the edge that the shelf lies along: slides begin and end here. Where another display
 * begins at that edge the window stays in its place, and comes and goes without a slide.
 */
export function offScreen(
  bounds: Bounds,
  settings: ShelfSettings,
  { id, workArea }: Display,
  displays: readonly Display[] = [],
): Bounds {
  const away = { ...bounds }
  if (!isVertical(settings)) away.y = workArea.y + workArea.height
  else away.x = settings.shelfSide === 'left' ? workArea.x - bounds.width : workArea.x + workArea.width
  return displays.some((other) => other.id !== id && overlap(away, other.bounds)) ? bounds : away
}

/** A place on the way, at a share of it from 0 to 1. */
export function between(from: Bounds, to: Bounds, share: number): Bounds {
  const step = (start: number, end: number) => start + (end - start) * share
  return {
    width: step(from.width, to.width),
    height: step(from.height, to.height),
    x: step(from.x, to.x),
    y: step(from.y, to.y),
  }
}

/** Whole points; nothing for a place where no window can stand. */
export function wholeBounds({ width, height, x, y }: Bounds): Bounds | null {
  const whole = { width: Math.round(width), height: Math.round(height), x: Math.round(x), y: Math.round(y) }
  return Object.values(whole).every(Number.isFinite) && whole.width > 0 && whole.height > 0 ? whole : null
}
