import type { ClipType } from '../../packages/shared/clip.ts'
import { sumOfCharCodes } from './device-labels.ts'
import './source-colors.css'

/** Colours of applications that people know by their colour, by lower-case name. */
const KNOWN_APPS: Partial<Record<string, string>> = {
  'google chrome': 'band-blue',
  chrome: 'band-blue',
  safari: 'band-sky',
  firefox: 'band-orange',
  'microsoft edge': 'band-teal',
  'brave browser': 'band-orange',
  arc: 'band-rose',
  'visual studio code': 'band-blue',
  code: 'band-blue',
  cursor: 'band-graphite',
  xcode: 'band-sky',
  terminal: 'band-graphite',
  iterm2: 'band-graphite',
  slack: 'band-plum',
  discord: 'band-indigo',
  'microsoft teams': 'band-indigo',
  zoom: 'band-blue',
  mail: 'band-sky',
  messages: 'band-green',
  whatsapp: 'band-green',
  telegram: 'band-sky',
  notes: 'band-yellow',
  notion: 'band-graphite',
  figma: 'band-rose',
  finder: 'band-sky',
}

const OTHER_APPS = [
  'band-blue',
  'band-indigo',
  'band-violet',
  'band-plum',
  'band-rose',
  'band-red',
  'band-orange',
  'band-green',
  'band-teal',
  'band-sky',
] as const

/** The colour pair of a card's header band for the application it came from; none without a name. */
export function getSourceAppGradientClass(appName: string | null | undefined): string | null {
  const name = appName?.trim().toLowerCase()
  if (!name) return null
  return KNOWN_APPS[name] ?? OTHER_APPS[sumOfCharCodes(name) % OTHER_APPS.length] ?? null
}

/** The colour pair of a clip that no application is known for. */
export const TYPE_GRADIENTS_CLASS: Record<ClipType, string> = {
  text: 'band-paper',
  richtext: 'band-amber',
  html: 'band-orange',
  image: 'band-violet',
  file: 'band-teal',
  url: 'band-blue',
  code: 'band-graphite',
}

/** Colour pairs that are light: what stands on them is drawn dark. */
export const LIGHT_GRADIENT_RE = /band-(paper|amber|yellow)\b/
