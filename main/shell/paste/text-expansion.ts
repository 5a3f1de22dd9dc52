import { setTimeout as wait } from 'node:timers/promises'
import type { HookedKey } from '../../../platform/keyboard.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import type { SharedClipboard } from '../../capture/clipboard/shared-clipboard.ts'
import { writeToClipboard } from '../../capture/clipboard/write-clipboard.ts'
import { addCrashBreadcrumb, isCrashSafeMode, recordError } from '../../core/crash-reporting.ts'
import { getSettings } from '../../core/settings-store.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import type { CurrentClip } from './current-clip.ts'
import { characterOf, TriggerBuffer } from './expansion-triggers.ts'
import type { PasteAutomation } from './paste-automation.ts'
import type { PasteTurns } from './paste-turns.ts'

const IDLE_RESET_MS = 10_000
/** Where keys cannot be held, our own come back through the hook for a moment. */
const DEAF_AFTER_PASTE_MS = 250

const BACKSPACE = 14
const TERMINATORS: Record<number, string> = { 57: ' ', 28: '\n', 3612: '\n', 15: '\t' }
/** Control, Shift, Alt and Meta on both sides, and Caps Lock. */
const MODIFIERS = new Set([29, 3613, 42, 54, 56, 3640, 3675, 3676, 58])

/** What these keys have typed, or null when they did more than that, such as moving to another place. */
function textOfKeys(keys: readonly HookedKey[]): string | null {
  let text = ''
  for (const key of keys) {
    if (MODIFIERS.has(key.code)) continue
    const character = TERMINATORS[key.code] ?? key.character
    if (key.code === BACKSPACE && text) text = text.slice(0, -1)
    else if (!character || character === '\t' || key.control || key.meta || key.alt) return null
    else text += character
  }
  return text
}

export interface TextExpansionDeps {
  desktop: Pick<Desktop, 'keyboard'>
  library: Pick<ClipboardDatabase, 'listSnippets'>
  clipboard: SharedClipboard
  pasteAutomation: Pick<PasteAutomation, 'simulatePaste'>
  pasteTurns: PasteTurns
  currentClip: CurrentClip
}

export type TextExpansion = ReturnType<typeof createTextExpansion>

/** Replaces the triggers of snippets as they are typed, in any program. */
export function createTextExpansion(deps: TextExpansionDeps) {
  const { keyboard } = deps.desktop
  const buffer = new TriggerBuffer()
  let isPaused = true
  let isExpanding = false
  /** The keys behind a trigger while its snippet is on its way. */
  let typedOn: HookedKey[] = []
  /** Our own keystrokes are under way. */
  let isDeaf = false
  let isListening = false
  let lastKeyAt = 0

  /** Puts the snippet in the place of its trigger and of what was typed behind it, which it brings along. */
  async function replaceTrigger(trigger: string, text: string): Promise<void> {
    const unseen = await keyboard.countUnseen()
    const isHeld = unseen !== null
    const behind = isHeld ? textOfKeys(typedOn.slice(0, typedOn.length - unseen)) : ''
    if (behind === null) return
    await writeToClipboard(deps.clipboard, { type: 'text', content: text + behind }, { plainTextOnly: true })
    // The snippet is no clip of the shelf.
    deps.currentClip.setCurrentClipboardId(null)
    isDeaf = !isHeld
    await deps.pasteAutomation.simulatePaste({ erased: trigger.length + 1 + behind.length })
    if (isDeaf) await wait(DEAF_AFTER_PASTE_MS)
  }

  async function expand(terminator: string): Promise<void> {
    const found = buffer.take()
    if (!found?.body) return
    // A tab would move the focus again.
    const text = terminator === '\t' ? found.body : found.body + terminator
    typedOn = []
    isExpanding = true
    await deps.pasteTurns.run(async () => {
      try {
        await deps.clipboard.runExclusively(() => replaceTrigger(found.trigger, text))
      } catch (error) {
        recordError('text-expansion:expand', error)
      } finally {
        // What is passed on afterwards may end in a trigger, too.
        isExpanding = isDeaf = false
        buffer.clear()
      }
    })
  }

  function handleKey(key: HookedKey, now = performance.now()): void {
    if (isPaused || isDeaf) return
    if (now - lastKeyAt > IDLE_RESET_MS) buffer.clear()
    lastKeyAt = now
    if (isExpanding) typedOn.push(key)
    else if (key.isOurs) buffer.clear()
    else readKey(key)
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

  async function startTextExpansion(): Promise<void> {
    if (isListening && isPaused) addCrashBreadcrumb('app', 'text_expansion_resumed')
    isPaused = false
    buffer.clear()
    if (isListening || isCrashSafeMode()) return
    isListening = true
    const stop = [keyboard.on('keydown', handleKey), keyboard.on('mousedown', buffer.clear)]
    const started = await keyboard.startHook().catch((error: unknown) => {
      recordError('text-expansion:start', error)
      return false
    })
    if (started) return addCrashBreadcrumb('app', 'text_expansion_started')
    console.warn('[text-expansion] typed keys cannot be watched here: OS-level expansion is disabled')
    for (const end of stop) end()
    isListening = false
  }

  /** The hook goes on running; what it reports is ignored. */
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
