import { Limiter } from '../../core/limiter.ts'

/** Small files mostly wait for the cloud to answer. */
const AT_ONCE = 8
/** Larger ones keep the line and the disk busy by themselves. */
const LARGE_BYTES = 8 * 1024 * 1024

/**
 * Moves the files of a clip: small ones several at once, large ones in turn. After a failure none is begun any more; it is
 * told once those under way have ended. Returns what came of each, in their order.
 */
export async function moveFiles<Item, Result>(
  items: readonly Item[],
  move: (item: Item, index: number, inTurn: <T>(size: number, work: () => Promise<T>) => Promise<T>) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = []
  const failures: unknown[] = []
  const large = new Limiter(1)
  const waiting = items.entries()
  async function moveOneAfterAnother(): Promise<void> {
    for (const [index, item] of waiting) {
      if (failures.length > 0) return
      try {
        results[index] = await move(item, index, (size, work) => (size > LARGE_BYTES ? large.run(work) : work()))
      } catch (error) {
        failures.push(error)
      }
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, moveOneAfterAnother))
  if (failures.length > 0) throw failures[0]
  return results
}
