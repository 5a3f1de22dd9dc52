/** Positive when version `a` is newer than `b`. Only digits and dots count, so "v1.2" equals "1.2.0". */
export function compareVersions(a: string, b: string): number {
  const left = parts(a)
  const right = parts(b)
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0)
    if (difference) return difference
  }
  return 0
}

/** Whether version `a` is the same as `b` or later. */
export const versionGte = (a: string, b: string): boolean => compareVersions(a, b) >= 0

function parts(version: string): number[] {
  return version
    .replace(/[^\d.]/g, '')
    .split('.')
    .map(Number)
}
