import { expect, it, vi } from 'vitest'
import type { HelperProcess } from './helper-process.ts'
import { LinuxDialogs } from './linux-dialogs.ts'

it('tells the user of a link for which the desktop has no program', async () => {
  const ask = vi.fn(async (name: string, ..._args: unknown[]) => {
    if (name === 'dialogs.openExternal') throw new Error('Operation not supported')
  })
  const dialogs = new LinuxDialogs({ serve() {}, ask } as unknown as HelperProcess)
  dialogs.noticesSupported = true
  await dialogs.openExternal('tel:+441234567890')
  expect(ask).toHaveBeenLastCalledWith('dialogs.notify', 1, 'Vellumate', expect.stringContaining('“tel:” link'))
})
