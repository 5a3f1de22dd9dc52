import { setTimeout as wait } from 'node:timers/promises'
import type { HookedKey } from '../../../platform/keyboard.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import type { SharedClipboard } from '../../capture/clipboard/shared-clipboard.ts'
import { track } from '../../core/analytics.ts'
import { addCrashBreadcrumb, isCrashSafeMode, recordError } from '../../core/crash-reporting.ts'
import { getSettings } from '../../core/settings-store.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { characterOf, TriggerBuffer } from './expansion-triggers.ts'
import type { PasteAutomation, TypedReplacement } from './paste-automation.ts'

const IDLE_RESET_MS = 10_000
/** Who has typed nothing for so long has stopped for a moment. */
const PAUSE_MS = 300
/** From our keystrokes until the program in front has fetched the text; more while the computer is busy. */
const KEYS_TAKE_MS = 15
const PROBES = 5
/** The user's rhythm is that of the last keys. */
const GAPS = 5
/** Our own keystrokes come back through the hook for a moment. */
const DEAF_AFTER_PASTE_MS = 250

const BACKSPACE = 14
const TERMINATORS: Record<number, string> = { 57: ' ', 28: '\n', 3612: '\n', 15: '\t' }
/** Control, Shift, Alt and Meta on both sides, and Caps Lock. */
const MODIFIERS = new Set([29, 3613, 42, 54, 56, 3640, 3675, 3676, 58])

export interface TextExpansionDeps {
  desktop: Pick<Desktop, 'keyboard'>
  library: Pick<ClipboardDatabase, 'listSnippets'>
  clipboard: SharedClipboard
  pasteAutomation: Pick<PasteAutomation, 'readyToReplace'>
}

export type TextExpansion = ReturnType<typeof createTextExpansion>

/** Replaces the triggers of snippets as they are typed, in any program. */
export function createTextExpansion(deps: TextExpansionDeps) {
  const { keyboard } = deps.desktop
  const buffer = new TriggerBuffer()
  let isPaused = true
  /** What was typed behind a trigger while its snippet is on its way; null when none is. */
  let typedOn: string | null = null
  /** Our own keystrokes are under way. */
  let isDeaf = false
  let heardKey = () => {}
  /** Between the last keys, in milliseconds. */
  const gaps: number[] = []
  let isListening = false
  let lastKeyAt = 0

  /** Whether our keys can go out now: after a pause, or when there is time for them until the user's next one. */
  async function isMyTurn({ probe }: TypedReplacement): Promise<boolean> {
    const began = performance.now()
    await probe()
    const now = performance.now()
    const sinceKey = now - lastKeyAt
    return sinceKey > PAUSE_MS || sinceKey + KEYS_TAKE_MS + PROBES * (now - began) < Math.min(...gaps)
  }

  /** Puts the snippet in the place of its trigger and of all that was typed behind it, which it brings along. */
  async function replaceTrigger(trigger: string, text: string): Promise<void> {
    const { clipboard, pasteAutomation } = deps
    const keys = await pasteAutomation.readyToReplace()
    while (typedOn !== null) {
      const behind: string = typedOn
      await clipboard.port.write({ text: text + behind })
      const isHeld = await keyboard.modifiersHeld().catch(() => false)
      const isTime = !isHeld && (await isMyTurn(keys))
      if (typedOn !== behind) continue
      if (!isTime) {
        await nextKey(PAUSE_MS)
        continue
      }
      isDeaf = true
      await keys.replace(trigger.length + 1 + behind.length)
      void track({ type: 'text_expansion_fired', platform: process.platform })
      break
    }
    keys.end()
    await clipboard.takeNote({ type: 'text', content: text })
  }

  async function expand(terminator: string): Promise<void> {
    const found = buffer.take()
    if (!found?.body) return
    // A tab would move the focus again.
    const text = terminator === '\t' ? found.body : found.body + terminator
    typedOn = ''
    try {
      await deps.clipboard.alone(() => replaceTrigger(found.trigger, text))
      if (isDeaf) await wait(DEAF_AFTER_PASTE_MS)
    } catch (error) {
      recordError('text-expansion:expand', error)
    } finally {
      isDeaf = false
      typedOn = null
      buffer.clear()
    }
  }

  /** Resolves with the next key or click, or when none has come for a while. */
  const nextKey = (withinMs: number) =>
    new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, withinMs)
      heardKey = () => {
        clearTimeout(timer)
        resolve()
      }
    })

  /** Notes a key that follows a trigger whose snippet is on its way. One that does more than type ends that. */
  function typeOn(key: HookedKey): void {
    if (typedOn === null || MODIFIERS.has(key.code)) return
    const character = TERMINATORS[key.code] ?? characterOf(key)
    const isPlain = !key.control && !key.meta && !key.alt && character !== '\t'
    if (key.code === BACKSPACE && typedOn) typedOn = typedOn.slice(0, -1)
    else typedOn = isPlain && character ? typedOn + character : null
  }

  function handleKey(key: HookedKey, now = performance.now()): void {
    if (isPaused || isDeaf) return
    if (now - lastKeyAt > IDLE_RESET_MS) buffer.clear()
    gaps.push(now - lastKeyAt)
    if (gaps.length > GAPS) gaps.shift()
    lastKeyAt = now
    if (typedOn !== null) typeOn(key)
    else if (key.isOurs) buffer.clear()
    else readKey(key)
    heardKey()
  }

  function readKey(key: HookedKey): void {
    if (MODIFIERS.has(key.code)) return
    if (key.control || key.meta || key.alt) return buffer.clear()
    if (key.code === BACKSPACE) return buffer.erase()
    const terminator = TERMINATORS[key.code]
    if (terminator) return void expand(terminator)
    const character = characterOf(key)
    if (character) buffer.type(character)
    else buffer.clear()
  }

  function handleClick(): void {
    buffer.clear()
    typedOn = null
    heardKey()
  }

  async function startTextExpansion(): Promise<void> {
    if (isListening && isPaused) addCrashBreadcrumb('app', 'text_expansion_resumed')
    isPaused = false
    buffer.clear()
    if (isListening || isCrashSafeMode()) return
    isListening = true
    const stop = [keyboard.on('keydown', handleKey), keyboard.on('mousedown', handleClick)]
    const started = await keyboard.startHook().catch((error: unknown) => {
      recordError('text-expansion:start', error)
      return false
    })
    if (started) return addCrashBreadcrumb('app', 'text_expansion_started')
    console.warn('[text-expansion] typed keys cannot be watched here: OS-level expansion is disabled')
    for (const end of stop) end()
    isListening = false
  }

  /** The hook goes on running; what it tells is passed over. */
  function stopTextExpansion(): void {
    if (isListening && !isPaused) addCrashBreadcrumb('app', 'text_expansion_paused')
    isPaused = true
    buffer.clear()
  }

  return {
    syncTextExpansion() {
      if (!getSettings().osTextExpansion) return stopTextExpansion()
      buffer.setTriggers(deps.library.listSnippets())
      void startTextExpansion()
    },
    isTextExpansionAvailable: async () => !isCrashSafeMode() && (isListening || keyboard.hookAvailable()),
  }
}
