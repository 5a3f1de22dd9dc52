import { SYSTEM_COLLECTIONS, type Collection } from '../../packages/shared/search-filters.ts'
import {
  CodeIcon,
  FileIcon,
  FilmIcon,
  FolderIcon,
  ImageIcon,
  LayersIcon,
  LinkIcon,
  PaletteIcon,
  PinIcon,
  SparklesIcon,
  StarIcon,
  SwatchesIcon,
  TextIcon,
  type Icon,
} from './icons.tsx'

const BY_ID: Partial<Record<string, Icon>> = {
  [SYSTEM_COLLECTIONS.ALL]: LayersIcon,
  [SYSTEM_COLLECTIONS.FAVORITES]: StarIcon,
  [SYSTEM_COLLECTIONS.PINNED]: PinIcon,
  [SYSTEM_COLLECTIONS.PHOTOS]: ImageIcon,
  [SYSTEM_COLLECTIONS.VIDEOS]: FilmIcon,
  [SYSTEM_COLLECTIONS.CODE]: CodeIcon,
  [SYSTEM_COLLECTIONS.LINKS]: LinkIcon,
  [SYSTEM_COLLECTIONS.FILES]: FileIcon,
  [SYSTEM_COLLECTIONS.RICHTEXT]: TextIcon,
  [SYSTEM_COLLECTIONS.DESIGN]: PaletteIcon,
  [SYSTEM_COLLECTIONS.COLORS]: SwatchesIcon,
}

export const collectionIcon = ({ id, kind }: Pick<Collection, 'id' | 'kind'>): Icon =>
  BY_ID[id] ?? (kind === 'smart' ? SparklesIcon : FolderIcon)
