/** The numbers of a version text, whatever stands between them. */
function versionNumbers(version: string): number[] {
  return version
    .replace(/[^\d.]/g, '')
    .split('.')
    .map((piece) => Number(piece) || 0)
}

/** Whether version `a` is the same as `b` or later. */
export function versionGte(a: string, b: string): boolean {
  const [left, right] = [versionNumbers(a), versionNumbers(b)]
  for (let place = 0; place < Math.max(left.length, right.length); place++) {
    const difference = (left[place] ?? 0) - (right[place] ?? 0)
    if (difference !== 0) return difference > 0
  }
  return true
}
