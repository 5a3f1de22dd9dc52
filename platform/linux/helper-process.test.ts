import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { duplexPair } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, expect, it, vi } from 'vitest'
import { HelperProcess } from './helper-process.ts'
import type { CoreOperations, HelperFacts, HelperOperations, HelperStart } from './protocol.ts'
import { Wire } from './wire.ts'

afterEach(() => void vi.useRealTimers())

it('waits for a large picture as long as more of it comes, and not for a helper that says nothing', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const [ours, theirs] = duplexPair()
  const child = Object.assign(new EventEmitter(), { stdio: [null, null, null, ours], exitCode: null, kill: vi.fn() })
  const core = new HelperProcess(child as unknown as ChildProcess)
  let sent: Uint8Array[] = []
  const helper = new Wire<CoreOperations, HelperOperations>((parts) => (sent = parts))
  theirs.on('data', (piece: Buffer) => helper.receive(piece))
  const answer = async (...bytes: Uint8Array[]) => {
    for (const part of bytes) theirs.write(part)
    for (let turn = 0; turn < 10; turn++) await nextTurn()
  }

  const picture = new Uint8Array(400_000).fill(7)
  helper.serve({ start: () => ({}) as HelperFacts, 'clipboard.load': () => [picture] })
  const started = core.start({} as HelperStart)
  await answer()
  await answer(...sent)
  await started

  const loaded = core.ask('clipboard.load', 1, ['image/png'])
  await answer()
  const [head, json, body] = sent
  await answer(head!, json!)
  for (let place = 0; place < picture.length; place += 100_000) {
    await answer(body!.subarray(place, place + 100_000))
    vi.advanceTimersByTime(5000)
  }
  expect(await loaded).toEqual([picture])

  // It waits for the program that it starts.
  const failed = vi.fn()
  core.ask('dialogs.openPath', '/home/ann/film.mkv').catch(failed)
  const silent = core.ask('clipboard.load', 1, ['image/png'])
  await answer()
  vi.advanceTimersByTime(5000)
  await expect(silent).rejects.toThrow('did not answer')
  expect(failed).not.toHaveBeenCalled()
  vi.advanceTimersByTime(5000)
  expect(child.kill).toHaveBeenCalledWith('SIGKILL')
})
