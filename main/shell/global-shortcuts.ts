import {
  QUICK_PASTE_SLOT_COUNT,
  quickPasteAcceleratorForSlot,
  quickPasteAcceleratorsForSlot,
} from '../../packages/shared/quick-paste-accelerators.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { track } from '../core/analytics.ts'
import { getSettings } from '../core/settings-store.ts'
import { overlayLog } from './overlay-log.ts'
import type { GlobalShortcuts, Overlay, QuickPasteRegistration, ShortcutSettings } from './shell-services.ts'

/** Where the numbers have worked on a Mac in every version. */
const MAC_PREFIXES = ['Command+Alt', 'Alt+Shift']
const NO_SLOTS: QuickPasteRegistration = { ok: 0, failed: [] }

type Kind = 'overlay' | 'quick-paste' | 'paste-queue'

interface Held {
  kind: Kind
  act: () => void
}

/** The accelerators of one quick-paste slot, the one that has to work first; none for a prefix that makes no sense. */
export function slotAccelerators(prefix: string, slot: number, platform: string): string[] {
  try {
    const prefixes = platform === 'darwin' ? [prefix, ...MAC_PREFIXES] : [prefix]
    return [...new Set(prefixes.flatMap((one) => quickPasteAcceleratorsForSlot(one, slot)))]
  } catch {
    return [] // An empty prefix in an old or edited settings file.
  }
}

export interface GlobalShortcutsDeps {
  desktop: Pick<Desktop, 'app' | 'shortcuts'>
  overlay: Pick<Overlay, 'toggleOverlay'>
}

/** The keys that work in every program. One change runs at a time, so that none meets a half-done other. */
export function createGlobalShortcuts({ desktop, overlay }: GlobalShortcutsDeps): GlobalShortcuts {
  const { shortcuts: port } = desktop
  const { platform } = desktop.app.info
  const held = new Map<string, Held>()
  /** A key that stays taken is tried every few seconds, and written down once. */
  const outcomes = new Map<string, boolean>()
  let isPaused = false
  let onSlot: (slot: number) => void = () => {}
  let onQueueNext: () => void = () => {}
  let queue: Promise<unknown> = Promise.resolve()

  port.on('pressed', (accelerator) => held.get(accelerator)?.act())

  function inTurn<Answer>(change: () => Promise<Answer>): Promise<Answer> {
    const turn = queue.then(change)
    queue = turn.catch(() => {}) // Whoever asked hears of the failure.
    return turn
  }

  const heldOf = (kind: Kind) => [...held].filter(([, one]) => one.kind === kind).map(([accelerator]) => accelerator)

  async function release(kind: Kind): Promise<string[]> {
    const accelerators = heldOf(kind)
    for (const accelerator of accelerators) held.delete(accelerator)
    if (accelerators.length > 0) await port.unregister(accelerators)
    return accelerators
  }

  async function hold(kind: Kind, accelerator: string, action: string, act: () => void): Promise<boolean> {
    const ok = accelerator !== '' && !held.has(accelerator) && (await port.register(accelerator))
    if (outcomes.get(accelerator) !== ok) overlayLog(`register ${kind} (${accelerator}) → ok=${ok}`)
    outcomes.set(accelerator, ok)
    if (!ok) return false
    const run = () => {
      overlayLog(`${kind} shortcut fired: ${accelerator}`)
      void track({ type: 'shortcut_used', platform, action })
      act()
    }
    held.set(accelerator, { kind, act: run })
    return true
  }

  async function registerOverlay(accelerator: string): Promise<boolean> {
    await release('overlay')
    return hold('overlay', accelerator, 'toggle_overlay', () => overlay.toggleOverlay(getSettings()))
  }

  async function registerQueue(accelerator: string): Promise<boolean> {
    await release('paste-queue')
    return hold('paste-queue', accelerator, 'paste_queue_next', () => onQueueNext())
  }

  /** All ten or none: half a row of numbers would paste the wrong clips. */
  async function registerSlots(prefix: string): Promise<QuickPasteRegistration> {
    await release('quick-paste')
    const failed: string[] = []
    for (let slot = 1; slot <= QUICK_PASTE_SLOT_COUNT; slot++) {
      const [primary, ...others] = slotAccelerators(prefix, slot, platform)
      if (!primary) return NO_SLOTS
      const act = () => onSlot(slot)
      const action = `quick_paste_${slot}`
      if (!(await hold('quick-paste', primary, action, act))) failed.push(primary)
      for (const accelerator of others) await hold('quick-paste', accelerator, action, act)
    }
    if (failed.length === 0) return { ok: QUICK_PASTE_SLOT_COUNT, failed }
    await release('quick-paste')
    return { ok: 0, failed }
  }

  async function registerAll(settings: ShortcutSettings) {
    if (isPaused) return { overlay: false, quickPaste: null, pasteQueue: false }
    const shown = await registerOverlay(settings.globalShortcut)
    let quickPaste: QuickPasteRegistration | null = null
    if (settings.quickPasteEnabled) quickPaste = await registerSlots(settings.quickPasteAcceleratorPrefix)
    else await release('quick-paste')
    let pasteQueue = false
    if (settings.pasteQueueEnabled) pasteQueue = await registerQueue(settings.pasteQueueAccelerator)
    else await release('paste-queue')
    return { overlay: shown, quickPaste, pasteQueue }
  }

  async function isLost(accelerators: readonly string[]): Promise<boolean> {
    return accelerators.length > 0 && (await port.isRegistered(accelerators)).includes(false)
  }

  /** The system drops registrations now and then, after sleep above all. */
  async function restoreLost(): Promise<boolean> {
    if (isPaused) return false
    const settings = getSettings()
    let restored = false
    const [overlayKey] = heldOf('overlay')
    if (overlayKey && (await isLost([overlayKey]))) {
      console.warn('[shortcut] overlay registration lost; re-registering:', overlayKey)
      restored = await registerOverlay(overlayKey)
    }
    const prefix = settings.quickPasteAcceleratorPrefix
    const slots = Array.from({ length: QUICK_PASTE_SLOT_COUNT }, (_, index) => index + 1)
    const primaries = prefix ? slots.map((slot) => quickPasteAcceleratorForSlot(prefix, slot)) : []
    if (settings.quickPasteEnabled && primaries.length > 0) {
      const areHeld = primaries.every((accelerator) => held.has(accelerator))
      if (!areHeld || (await isLost(primaries))) {
        if (areHeld) console.warn('[shortcut] quick-paste registration lost; re-registering:', prefix)
        restored = (await registerSlots(prefix)).ok > 0 || restored
      }
    }
    const [queueKey] = heldOf('paste-queue')
    if (settings.pasteQueueEnabled && queueKey && (await isLost([queueKey]))) {
      console.warn('[shortcut] paste-queue registration lost; re-registering:', queueKey)
      restored = (await registerQueue(settings.pasteQueueAccelerator)) || restored
    }
    return restored
  }

  return {
    registerAllShortcuts: (settings) => inTurn(() => registerAll(settings)),
    pauseAllShortcuts() {
      isPaused = true
      return inTurn(async () => {
        await release('overlay')
        await release('quick-paste')
        await release('paste-queue')
      })
    },
    resumeAllShortcuts(settings) {
      isPaused = false
      return inTurn(() => registerAll(settings ?? getSettings()))
    },
    reregisterShortcutIfLost: () => inTurn(restoreLost),
    tryRegisterShortcut: (accelerator) =>
      inTurn(async () => {
        const [before] = await release('overlay')
        const ok = await registerOverlay(accelerator)
        // While a new shortcut is being recorded none of ours may work, this one included.
        if (isPaused) await release('overlay')
        else if (!ok && before) await registerOverlay(before)
        return ok
      }),
    tryRegisterQuickPastePrefix: (prefix) =>
      inTurn(async () => {
        const before = getSettings().quickPasteAcceleratorPrefix
        const hadSlots = heldOf('quick-paste').length > 0
        const answer = await registerSlots(prefix)
        if (isPaused) await release('quick-paste')
        else if (answer.ok === 0 && hadSlots) await registerSlots(before)
        return answer
      }),
    setQuickPasteSlotHandler: (handler) => void (onSlot = handler),
    setPasteQueueNextHandler: (handler) => void (onQueueNext = handler),
  }
}
