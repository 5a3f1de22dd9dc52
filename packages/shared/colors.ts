import type { DetectedColor } from './clip.ts'

/** No colour is written longer than this. */
const MAX_COLOR_LENGTH = 64

const SEPARATOR = String.raw`(?:\s*,\s*|\s+)`
const ALPHA = String.raw`\s*(?:[,/]\s*[\d.]+%?\s*)?`
const DECIMAL = String.raw`(\d+\.?\d*|\.\d+)`
const HEX = /^#([0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i
const RGB = new RegExp(String.raw`^rgba?\(\s*(\d{1,3})${SEPARATOR}(\d{1,3})${SEPARATOR}(\d{1,3})${ALPHA}\)$`, 'i')
const HSL = new RegExp(
  String.raw`^hsla?\(\s*${DECIMAL}(?:deg)?${SEPARATOR}${DECIMAL}%${SEPARATOR}${DECIMAL}%${ALPHA}\)$`,
  'i',
)

/** The colour that a whole text denotes; transparency is left out. */
export function detectColor(text: string): DetectedColor | null {
  const raw = text.trim()
  if (!raw || raw.length > MAX_COLOR_LENGTH) return null

  const digits = HEX.exec(raw)?.[1]?.toLowerCase()
  if (digits) {
    const hex = digits.length < 6 ? digits.slice(0, 3).replace(/./g, '$&$&') : digits.slice(0, 6)
    return { hex: `#${hex}`, format: 'hex', raw }
  }
  const rgb = RGB.exec(raw)
  if (rgb) return { hex: toHex(rgb.slice(1, 4).map(Number)), format: 'rgb', raw }
  const hsl = HSL.exec(raw)
  if (hsl) return { hex: toHex(hslToRgb(Number(hsl[1]), Number(hsl[2]), Number(hsl[3]))), format: 'hsl', raw }
  return null
}

function toHex(channels: readonly number[]): string {
  return `#${channels.map((value) => toChannel(value).toString(16).padStart(2, '0')).join('')}`
}

function toChannel(value: number): number {
  return Math.round(Math.min(255, Math.max(0, value)))
}

/** Hue in degrees, saturation and lightness in percent; the conversion of CSS. */
export function hslToRgb(h: number, s: number, l: number): [number, number, number] {
  const sector = (((h % 360) + 360) % 360) / 60
  const lightness = l / 100
  const chroma = ((1 - Math.abs(2 * lightness - 1)) * s) / 100
  const second = chroma * (1 - Math.abs((sector % 2) - 1))
  const base = lightness - chroma / 2
  const [red, green, blue] = (
    [
      [chroma, second, 0],
      [second, chroma, 0],
      [0, chroma, second],
      [0, second, chroma],
      [second, 0, chroma],
      [chroma, 0, second],
    ] as const
  )[Math.floor(sector)] ?? [0, 0, 0]
  return [toChannel((red + base) * 255), toChannel((green + base) * 255), toChannel((blue + base) * 255)]
}
