import { afterEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { createPasteAutomation } from './paste-automation.ts'
import { PasteTurns } from './paste-turns.ts'

afterEach(() => void vi.unstubAllEnvs())

/** Longer than the shelf waits for anything else. */
const HELD_MS = 1300

it.each([
  ['the desktop tells of them', 'modifiersHeld', true, false],
  ['only a paste shows it', 'pressPaste', 'held', true],
] as const)(
  'lets the shelf wait for a paste while the keys of its shortcut are held, where %s',
  async (_where, asked, held, free) => {
    vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
    const desktop = createMemoryDesktop()
    const events = { toOverlay: vi.fn(), toEveryWindow: vi.fn(), toWindow: vi.fn() }
    const tools = { platform: 'linux', run: async () => ({ ok: false, stdout: Buffer.alloc(0) }) } as const
    const { simulatePaste, awaitsKeys } = createPasteAutomation({ desktop, events, tools })
    const turns = new PasteTurns(desktop.keyboard, awaitsKeys)

    const end = Date.now() + HELD_MS
    vi.spyOn(desktop.keyboard, asked).mockImplementation(async () => {
      await new Promise((resolve) => setTimeout(resolve, 20))
      return (Date.now() < end ? held : free) as never
    })
    const done: string[] = []
    await Promise.all([
      turns.run(async () => {
        await simulatePaste()
        done.push('pasted')
      }),
      turns.handOver(
        async () => done.push('shelf'),
        async () => {},
      ),
    ])
    expect(done).toEqual(['pasted', 'shelf'])
  },
)
