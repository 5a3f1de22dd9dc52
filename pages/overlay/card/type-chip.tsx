import type { ClipType } from '../../../packages/shared/clip.ts'
import { BracesIcon, FileIcon, ImageIcon, LinkIcon, PaletteIcon, TextIcon, type Icon } from '../../ui/icons.tsx'

export const TYPE_GLYPHS: Record<ClipType, Icon> = {
  text: TextIcon,
  richtext: TextIcon,
  html: BracesIcon,
  code: BracesIcon,
  url: LinkIcon,
  image: ImageIcon,
  file: FileIcon,
}

/** The share of a chip that its glyph takes. */
const GLYPH_SHARE = 0.62

export function GlyphChip({ icon: Glyph, size }: { icon: Icon; size: number }) {
  return (
    <span className="type-chip" style={{ width: size, height: size }}>
      <Glyph size={Math.round(size * GLYPH_SHARE)} />
    </span>
  )
}

/** What a clip is, as a sign. */
export function TypeChip({ type, iconSize, color = false }: { type: ClipType; iconSize: number; color?: boolean }) {
  return <GlyphChip icon={color ? PaletteIcon : (TYPE_GLYPHS[type] ?? TextIcon)} size={iconSize} />
}
