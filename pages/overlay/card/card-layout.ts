import { CARD_SIZES, type CardSize } from '../../../packages/shared/app-constants.ts'

interface CardLayout {
  /** Width and height of the icon at the end of the header. */
  icon: number
  /** Most lines of the preview below a title, and alone. */
  previewClamp: number
  previewAloneClamp: number
  /** Heights of clip-card.css, in px. */
  header: number
  padding: number
  titleLine: number
  previewLine: number
  actions: number
  metaLine: number
}

export const CARD_LAYOUTS: Record<CardSize, CardLayout> = {
  small: {
    icon: 20,
    previewClamp: 2,
    previewAloneClamp: 4,
    header: 36,
    padding: 12,
    titleLine: 14,
    previewLine: 13,
    actions: 24,
    metaLine: 15,
  },
  medium: {
    icon: 24,
    previewClamp: 3,
    previewAloneClamp: 5,
    header: 40,
    padding: 15,
    titleLine: 16,
    previewLine: 15,
    actions: 27,
    metaLine: 16,
  },
  large: {
    icon: 28,
    previewClamp: 4,
    previewAloneClamp: 6,
    header: 44,
    padding: 18,
    titleLine: 18,
    previewLine: 15,
    actions: 28,
    metaLine: 17,
  },
}

const STRIP = 20

interface CardRows {
  /** A picture above the text. */
  picture: boolean
  title: boolean
  actions: boolean
  metaLines: 1 | 2
  strip: boolean
}

/** How many lines of preview fit between what else the card holds: a line is shown whole or not at all. */
export function previewLines(cardSize: CardSize, { picture, title, actions, metaLines, strip }: CardRows): number {
  if (picture) return cardSize === 'small' ? 0 : 1
  const layout = CARD_LAYOUTS[cardSize]
  const taken =
    layout.header +
    layout.padding +
    metaLines * layout.metaLine +
    (strip ? STRIP : 0) +
    (actions ? layout.actions : 0) +
    (title ? 2 * layout.titleLine : 0)
  const fitting = Math.floor((CARD_SIZES[cardSize].height - taken) / layout.previewLine)
  return Math.max(0, Math.min(fitting, title ? layout.previewClamp : layout.previewAloneClamp))
}
