import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { followInstallation } from './follow-installation.ts'

const folder = emptyDataFolder()
afterEach(() => void vi.useRealTimers())

it.each([
  ['starts anew after an upgrade', (file: string) => utimesSync(file, 2, 2), ['relaunch', 'quit']],
  ['ends after its removal', (file: string) => rmSync(file), ['quit']],
])('%s, once nobody uses it', (_what, change, expected) => {
  vi.useFakeTimers()
  mkdirSync(folder(), { recursive: true })
  const file = join(folder(), 'package.json')
  writeFileSync(file, '')
  utimesSync(file, 1, 1)
  let isInUse = false
  const calls: string[] = []
  const app = { relaunch: () => void calls.push('relaunch'), quit: () => void calls.push('quit') }
  const stop = followInstallation(app, () => isInUse, file)
  vi.advanceTimersByTime(300_000)
  isInUse = true
  change(file)
  vi.advanceTimersByTime(300_000)
  expect(calls).toEqual([])
  isInUse = false
  vi.advanceTimersByTime(60_000)
  expect(calls).toEqual(expected)
  stop()
})
