/** Pictures are compared by a 64-bit difference hash, written as this prefix and 16 hexadecimal digits. */
export const IMAGE_DHASH_PREFIX = 'dhash:'
export const IMAGE_DHASH_WIDTH = 9
export const IMAGE_DHASH_HEIGHT = 8
/** The most bits in which two keys of the same picture differ. */
export const IMAGE_DHASH_MAX_DISTANCE = 3
/** One copy can reach the clipboard in several writes: a picture seen again this soon is the same copy. */
export const IMAGE_RECAPTURE_WINDOW_MS = 800

export function formatImageDhash(bits: bigint): string {
  return IMAGE_DHASH_PREFIX + BigInt.asUintN(64, bits).toString(16).padStart(16, '0')
}

export function parseImageDhash(key: unknown): bigint | null {
  if (typeof key !== 'string' || !/^dhash:[0-9a-f]{16}$/.test(key)) return null
  return BigInt(`0x${key.slice(IMAGE_DHASH_PREFIX.length)}`)
}

/**
 * Pictures stored by older versions have their look-alike key for a `hash`. Nearly every light page has the same key, so
 * an equal one says nothing: such a clip is known by its id or by its pixels.
 */
export const isLookAlikeKey = (hash: unknown): boolean => parseImageDhash(hash) !== null

export function hammingDistance64(a: bigint, b: bigint): number {
  let differing = BigInt.asUintN(64, a ^ b)
  let count = 0
  for (; differing !== 0n; count++) differing &= differing - 1n
  return count
}

/** True for equal identities of any kind, and for dHash keys of pictures that look the same. */
export function isNearDuplicateImageHash(a: unknown, b: unknown, maxDistance = IMAGE_DHASH_MAX_DISTANCE): boolean {
  if (typeof a !== 'string' || typeof b !== 'string' || !a || !b) return false
  if (a === b) return true
  const first = parseImageDhash(a)
  const second = parseImageDhash(b)
  return first !== null && second !== null && hammingDistance64(first, second) <= maxDistance
}

export function isFreshImageRecapture(
  existingCreatedAt: number,
  now = Date.now(),
  windowMs = IMAGE_RECAPTURE_WINDOW_MS,
): boolean {
  const age = now - existingCreatedAt
  return Number.isFinite(existingCreatedAt) && Number.isFinite(now) && age >= 0 && age <= windowMs
}

/**
 * The brightness of 9 × 8 pixels spread evenly over a picture of 32-bit BGRA pixels, row after row.
 * Nothing is averaged: callers shrink the picture to 9 × 8 first.
 */
export function sampleLuma9x8(bgra: Uint8Array, width: number, height: number): Uint8Array {
  const luma = new Uint8Array(IMAGE_DHASH_WIDTH * IMAGE_DHASH_HEIGHT)
  if (width < 1 || height < 1) return luma
  for (let y = 0; y < IMAGE_DHASH_HEIGHT; y++) {
    const row = spread(y, IMAGE_DHASH_HEIGHT, height)
    for (let x = 0; x < IMAGE_DHASH_WIDTH; x++) {
      const pixel = (row * width + spread(x, IMAGE_DHASH_WIDTH, width)) * 4
      const blue = bgra[pixel] ?? 0
      const green = bgra[pixel + 1] ?? 0
      const red = bgra[pixel + 2] ?? 0
      luma[y * IMAGE_DHASH_WIDTH + x] = (77 * red + 150 * green + 29 * blue) >> 8
    }
  }
  return luma
}

export { sampleLuma9x8 as lumaFromBgra }

/** The `index`-th of `count` positions from the first to the last of `size` pixels. */
function spread(index: number, count: number, size: number): number {
  return size === count ? index : Math.min(size - 1, Math.round((index / (count - 1)) * (size - 1)))
}

/** One bit for each pixel that is brighter than its right neighbour; the first pixel gives the highest bit. */
export function dhashFromLuma9x8(luma: Uint8Array): string {
  let bits = 0n
  for (let y = 0; y < IMAGE_DHASH_HEIGHT; y++) {
    for (let x = 0; x < IMAGE_DHASH_WIDTH - 1; x++) {
      const cell = y * IMAGE_DHASH_WIDTH + x
      bits = (bits << 1n) | ((luma[cell] ?? 0) > (luma[cell + 1] ?? 0) ? 1n : 0n)
    }
  }
  return formatImageDhash(bits)
}

export function dhashFromBgra(bgra: Uint8Array, width = IMAGE_DHASH_WIDTH, height = IMAGE_DHASH_HEIGHT): string {
  return dhashFromLuma9x8(sampleLuma9x8(bgra, width, height))
}

/** How often a clip was copied, from whatever a stored or synced record holds: a whole number of at least 1. */
export function normalizeCopyCount(value: unknown): number {
  const count = typeof value === 'string' ? Number(value) : value
  return typeof count === 'number' && Number.isFinite(count) && count >= 1 ? Math.trunc(count) : 1
}
