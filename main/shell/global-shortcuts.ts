import {
  QUICK_PASTE_SLOT_COUNT,
  quickPasteAccelerators,
  quickPasteAcceleratorsForSlot,
} from '../../packages/shared/quick-paste-accelerators.ts'
import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { Limiter } from '../core/limiter.ts'
import { getSettings } from '../core/settings-store.ts'
import { overlayLog } from '../core/overlay-log.ts'
import type { Overlay } from './overlay/overlay.ts'

export interface QuickPasteRegistration {
  ok: number
  failed: string[]
}

export interface ShortcutRegistration {
  overlay: boolean
  quickPaste: QuickPasteRegistration | null
  pasteQueue: boolean
}

export type ShortcutSettings = Pick<
  AppSettings,
  'globalShortcut' | 'quickPasteEnabled' | 'quickPasteAcceleratorPrefix' | 'pasteQueueEnabled' | 'pasteQueueAccelerator'
>

/** Where the numbers have worked on a Mac in every version. */
const MAC_PREFIXES = ['Command+Alt', 'Alt+Shift']
const NO_SLOTS: QuickPasteRegistration = { ok: 0, failed: [] }

type Kind = 'overlay' | 'quick-paste' | 'paste-queue'

/** What a key of ours does, and how the log names it. */
interface Press {
  /** As the user reads it. */
  purpose: string
  line: string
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

const nameKeys = (settings: ShortcutSettings) =>
  JSON.stringify([
    settings.globalShortcut,
    settings.quickPasteEnabled && settings.quickPasteAcceleratorPrefix,
    settings.pasteQueueEnabled && settings.pasteQueueAccelerator,
  ])

interface GlobalShortcutsDeps {
  desktop: Pick<Desktop, 'app' | 'shortcuts'>
  overlay: Pick<Overlay, 'toggleOverlay'>
}

export type GlobalShortcuts = ReturnType<typeof createGlobalShortcuts>

/** The keys that work in every program. One change runs at a time, so that none meets a half-done other. */
export function createGlobalShortcuts({ desktop, overlay }: GlobalShortcutsDeps) {
  const { shortcuts: port } = desktop
  const { platform } = desktop.app.info
  const held = new Map<string, Press & { kind: Kind }>()
  /** The prefix whose ten slots are held, if any. */
  let slotPrefix = ''
  /** A key that stays taken is tried every few seconds, and written down once. */
  const lastNotes = new Map<string, string>()
  let isPaused = false
  /** The answer while every key is held that its settings ask for. */
  let complete: { settings: string; answer: ShortcutRegistration } | undefined
  let onSlot: (slot: number) => void = () => {}
  let onQueueNext: () => void = () => {}
  const turns = new Limiter(1)

  port.on('pressed', (accelerator) => {
    const press = held.get(accelerator)
    if (!press) return
    overlayLog(press.line)
    press.act()
  })

  function note(accelerator: string, text: string): void {
    if (lastNotes.get(accelerator) !== text) overlayLog(text)
    lastNotes.set(accelerator, text)
  }

  const heldOf = (...kinds: Kind[]) =>
    [...held].filter(([, { kind }]) => kinds.includes(kind)).map(([accelerator]) => accelerator)

  async function release(...kinds: Kind[]): Promise<void> {
    complete = undefined
    const accelerators = heldOf(...kinds)
    for (const accelerator of accelerators) held.delete(accelerator)
    if (kinds.includes('quick-paste')) slotPrefix = ''
    if (accelerators.length === 0) return
    // A desktop out of reach holds no keys either.
    await port
      .unregister(accelerators)
      .catch((error: Error) => console.warn('[shortcut] keys were not released:', error.message))
  }

  async function hold(kind: Kind, accelerator: string, press: Press): Promise<boolean> {
    if (!accelerator || held.has(accelerator)) return false
    // Beforehand: the first press can arrive before the desktop's answer.
    held.set(accelerator, { ...press, kind })
    const isHeld = await port.register(accelerator, press.purpose)
    if (!isHeld) held.delete(accelerator)
    return isHeld
  }

  async function isLost(accelerators: readonly string[]): Promise<boolean> {
    try {
      return (await port.isRegistered(accelerators)).includes(false)
    } catch {
      return false // The desktop is out of reach; the next check asks again.
    }
  }

  async function registerOverlay(accelerator: string): Promise<boolean> {
    await release('overlay')
    const ok = await hold('overlay', accelerator, {
      purpose: 'Show the clipboard history',
      line: `shortcut callback fired: ${accelerator}`,
      act: () => void overlay.toggleOverlay(getSettings()),
    })
    const isRegistered = ok && !(await isLost([accelerator]))
    note(accelerator, `registerGlobalShortcut(${accelerator}) → ok=${ok} isRegistered=${isRegistered}`)
    return ok
  }

  async function registerQueue(accelerator: string): Promise<boolean> {
    await release('paste-queue')
    const ok = await hold('paste-queue', accelerator, {
      purpose: 'Paste the next clip of the queue',
      line: `paste-queue shortcut fired: ${accelerator}`,
      act: () => onQueueNext(),
    })
    note(accelerator, `registerPasteQueueShortcut(${accelerator}) → ok=${ok}`)
    return ok
  }

  async function registerSlot(slot: number, accelerator: string): Promise<boolean> {
    const ok = await hold('quick-paste', accelerator, {
      purpose: `Paste clip ${slot}`,
      line: `quick-paste shortcut fired: slot ${slot} (${accelerator})`,
      act: () => onSlot(slot),
    })
    note(accelerator, `registerQuickPaste(${accelerator}) → ok=${ok}`)
    return ok
  }

  /** All ten or none: half a row of numbers would paste the wrong clips. */
  async function registerSlots(prefix: string): Promise<QuickPasteRegistration> {
    await release('quick-paste')
    const slots = Array.from({ length: QUICK_PASTE_SLOT_COUNT }, (_, index) => index + 1)
    if (slots.some((slot) => slotAccelerators(prefix, slot, platform).length === 0)) return NO_SLOTS
    // All at once: while the program starts, each answer waits for other work.
    const refused = await Promise.all(
      slots.map(async (slot) => {
        const [primary, ...others] = slotAccelerators(prefix, slot, platform)
        const [isHeld] = await Promise.all([primary!, ...others].map((accelerator) => registerSlot(slot, accelerator)))
        return isHeld ? [] : [primary!]
      }),
    )
    const failed = refused.flat()
    if (failed.length > 0) {
      await release('quick-paste')
      return { ok: 0, failed }
    }
    slotPrefix = prefix
    return { ok: QUICK_PASTE_SLOT_COUNT, failed }
  }

  async function registerAll(settings: ShortcutSettings): Promise<ShortcutRegistration> {
    // First of all of them: the settings may give one of our keys to another of our shortcuts.
    await release('overlay', 'quick-paste', 'paste-queue')
    if (isPaused) return { overlay: false, quickPaste: null, pasteQueue: false }
    const answer = {
      overlay: await registerOverlay(settings.globalShortcut),
      quickPaste: settings.quickPasteEnabled ? await registerSlots(settings.quickPasteAcceleratorPrefix) : null,
      pasteQueue: settings.pasteQueueEnabled && (await registerQueue(settings.pasteQueueAccelerator)),
    }
    const isComplete =
      answer.overlay && !answer.quickPaste?.failed.length && answer.pasteQueue === settings.pasteQueueEnabled
    if (isComplete) complete = { settings: nameKeys(settings), answer }
    return answer
  }

  /** Pages ask for it whenever they load or leave the settings: mostly there is nothing to bring back. */
  const resumeAll = async (settings: ShortcutSettings) =>
    complete?.settings === nameKeys(settings) ? complete.answer : registerAll(settings)

  /** The system drops registrations now and then, after sleep above all. */
  async function restoreLost(): Promise<boolean> {
    if (isPaused) return false
    const { quickPasteEnabled, quickPasteAcceleratorPrefix: prefix, ...settings } = getSettings()
    let restored = false
    // Mostly all are there: one question tells.
    if (complete?.settings === nameKeys(getSettings()) && !(await isLost([...held.keys()]))) return false

    // What another program or a changed keyboard kept us from is tried again each time.
    const [overlayKey] = heldOf('overlay')
    if (!overlayKey || (await isLost([overlayKey]))) {
      if (overlayKey) console.warn('[shortcut] overlay registration lost; re-registering:', overlayKey)
      restored = await registerOverlay(overlayKey ?? settings.globalShortcut)
    }

    if (quickPasteEnabled && prefix) {
      const areHeld = slotPrefix === prefix
      if (!areHeld || (await isLost(quickPasteAccelerators(prefix)))) {
        if (areHeld) console.warn('[shortcut] quick-paste registration lost; re-registering:', prefix)
        restored = (await registerSlots(prefix)).ok > 0 || restored
      }
    }

    const [queueKey] = heldOf('paste-queue')
    if (settings.pasteQueueEnabled && (!queueKey || (await isLost([queueKey])))) {
      if (queueKey) console.warn('[shortcut] paste-queue registration lost; re-registering:', queueKey)
      restored = (await registerQueue(settings.pasteQueueAccelerator)) || restored
    }
    return restored
  }

  /** The system hears of all keys of a change together, and asks the user about them once the first steps are over. */
  const change = <Answer>(work: () => Promise<Answer>): Promise<Answer> =>
    turns.run(async () => {
      try {
        return await work()
      } finally {
        port.settle(getSettings().hasOnboarded)
      }
    })

  return {
    registerAllShortcuts: (settings: ShortcutSettings) => change(() => registerAll(settings)),
    pauseAllShortcuts() {
      isPaused = true
      return change(() => release('overlay', 'quick-paste', 'paste-queue'))
    },
    resumeAllShortcuts(settings?: ShortcutSettings) {
      isPaused = false
      return change(() => resumeAll(settings ?? getSettings()))
    },
    reregisterShortcutIfLost: () => change(restoreLost),
    tryRegisterShortcut: (accelerator: string) =>
      change(async () => {
        const [before] = heldOf('overlay')
        const ok = await registerOverlay(accelerator)
        // While a new shortcut is being recorded none of ours may work, this one included.
        if (isPaused) await release('overlay')
        else if (!ok && before) await registerOverlay(before)
        return ok
      }),
    tryRegisterQuickPastePrefix: (prefix: string) =>
      change(async () => {
        const before = slotPrefix
        const answer = await registerSlots(prefix)
        if (isPaused) await release('quick-paste')
        else if (answer.ok === 0 && before) await registerSlots(before)
        return answer
      }),
    setQuickPasteSlotHandler: (handler: (slot: number) => void) => void (onSlot = handler),
    setPasteQueueNextHandler: (handler: () => void) => void (onQueueNext = handler),
  }
}
