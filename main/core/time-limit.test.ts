import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { TimeLimitError, withinLimit } from './time-limit.ts'

it('gives up on what never answers, and takes an answer that came while the process itself was busy', async () => {
  await expect(withinLimit(new Promise(() => {}), 1)).rejects.toThrow(TimeLimitError)
  await nextTurn()
  const answer = withinLimit(nextTurn('there'), 1)
  for (const start = performance.now(); performance.now() - start < 5;);
  expect(await answer).toBe('there')
})
