import { IMAGE_DHASH_MAX_DISTANCE, isNearDuplicateImageHash } from '../../../packages/shared/image-identity.ts'

const DIGITS = 4

/**
 * Groups pictures by their keys: each joins the first group whose first picture is nearly the same, else it opens one.
 * Keys that differ in at most 3 bits agree in one of their four quarters, so only pictures that share a quarter are
 * compared: among all pairs of a large library this would take minutes.
 */
export function groupSimilarPictures<Picture extends { key: string }>(pictures: readonly Picture[]): Picture[][] {
  const groups: Picture[][] = []
  const byQuarter = new Map<string, number[]>()
  for (const picture of pictures) {
    const quarters = quartersOf(picture.key)
    const candidates = quarters.flatMap((quarter) => byQuarter.get(quarter) ?? []).toSorted((a, b) => a - b)
    const near = candidates.find((group) => isNearDuplicateImageHash(picture.key, groups[group]![0]!.key))
    if (near !== undefined) {
      groups[near]!.push(picture)
      continue
    }
    for (const quarter of quarters) {
      const sharing = byQuarter.get(quarter)
      if (sharing) sharing.push(groups.length)
      else byQuarter.set(quarter, [groups.length])
    }
    groups.push([picture])
  }
  return groups
}

/** One more part than bits may differ: at least one then stays whole. Other keys are compared as one part. */
function quartersOf(key: string): string[] {
  const digits = /^dhash:([0-9a-f]{16})$/.exec(key)?.[1]
  if (!digits) return [key]
  return Array.from(
    { length: IMAGE_DHASH_MAX_DISTANCE + 1 },
    (_, at) => `${at}:${digits.slice(at * DIGITS, (at + 1) * DIGITS)}`,
  )
}
