import { expect, it, vi } from 'vitest'
import type { HelperProcess } from './helper-process.ts'
import { LinuxWindows } from './linux-windows.ts'

it('tells a new helper which pages may open, as signing in needs it, when the last one has crashed', () => {
  const ask = vi.fn(async () => {})
  const restarted: (() => void)[] = []
  const onRestart = (putBack: () => void) => void restarted.push(putBack)
  const windows = new LinuxWindows({ ask, onRestart, serve: vi.fn() } as unknown as HelperProcess)
  const rules = { popupHosts: ['accounts.example'], permissions: [] }
  windows.setPageRules(rules)
  ask.mockClear()
  for (const putBack of restarted) putBack()
  expect(ask).toHaveBeenCalledExactlyOnceWith('window.setRules', rules)
})
