import { expect, test } from 'vitest'
import { RecoveryGate } from './recovery-gate.ts'

test('three recoveries a minute, until the first has left the window', () => {
  const gate = new RecoveryGate(3, 60_000)
  expect([0, 10, 20, 30, 60].map((seconds) => gate.tryAcquire(seconds * 1000))).toEqual([true, true, true, false, true])
  gate.reset()
  expect(gate.tryAcquire(61_000)).toBe(true)
})
