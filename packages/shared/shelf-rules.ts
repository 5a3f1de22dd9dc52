import { CARD_SIZES, type CardSize } from './app-constants.ts'
import type { ClipboardItem } from './clip.ts'
import { SYSTEM_COLLECTIONS, type Collection } from './search-filters.ts'

/** Pixels between two cards. */
export const SHELF_GAP = 12
/** Height of a horizontal shelf beside its cards: header, tabs and footer. */
export const SHELF_CHROME_H = 158
/** Width of a vertical shelf beside its cards and gaps. */
export const SHELF_VERTICAL_INSET = 20

export function horizontalShelfHeight(cardSize: CardSize): number {
  return CARD_SIZES[cardSize].height + SHELF_CHROME_H
}

export function verticalSidebarWidth(cardSize: CardSize): number {
  return CARD_SIZES[cardSize].width + 2 * SHELF_GAP + SHELF_VERTICAL_INSET
}

/** When a clip's content was last really copied, epoch ms. */
export function clipContentEventAt(createdAt: number, contentEventAt?: unknown): number {
  return typeof contentEventAt === 'number' && Number.isFinite(contentEventAt) && contentEventAt > 0
    ? contentEventAt
    : createdAt
}

/** What the shelf orders clips by, newest first. */
export function clipShelfRecency(item: Pick<ClipboardItem, 'createdAt' | 'metadata'>): number {
  return clipContentEventAt(item.createdAt, item.metadata?.contentEventAt)
}

/** The list with the clip at its place, ahead of clips of the same age, and never twice. */
export function insertNewestFirst<Clip extends { id: string }>(
  items: readonly Clip[],
  item: Clip,
  recency: (item: Clip) => number,
): Clip[] {
  const others = items.filter((other) => other.id !== item.id)
  const age = recency(item)
  const place = others.findIndex((other) => recency(other) <= age)
  others.splice(place === -1 ? others.length : place, 0, item)
  return others
}

/** Tabs of the shelf that no stored collection stands behind. */
export const VIRTUAL_SHELF_TAB_IDS: readonly string[] = [
  SYSTEM_COLLECTIONS.ALL,
  SYSTEM_COLLECTIONS.PINNED,
  SYSTEM_COLLECTIONS.FAVORITES,
  SYSTEM_COLLECTIONS.SHARED_WITH_ME,
]

export function isVirtualShelfTab(id: string): boolean {
  return VIRTUAL_SHELF_TAB_IDS.includes(id)
}

export function collectionAcceptsClipDrop(collection: Pick<Collection, 'id' | 'kind'>): boolean {
  return (collection.kind === 'manual' || collection.kind === 'shared') && !isVirtualShelfTab(collection.id)
}
