import { setTimeout as wait } from 'node:timers/promises'
import type { Desktop } from '../../../platform/desktop.ts'
import type { PasteAnswer, PasteKeys } from '../../../platform/keyboard.ts'
import type { PageEvents } from '../../services/page-events.ts'
import { markCrashSessionClean } from '../../core/crash-reporting.ts'
import { systemTools, type Tools } from '../../core/processes.ts'
import { overlayLog } from '../../core/overlay-log.ts'

/** A desktop that takes longer to press keys has asked its user. */
const ASKED_MS = 2000
const NOTICE_EVERY_MS = 60_000
const TRUST_POLL_MS = 800
const TRUST_GIVE_UP_MS = 120_000
const WTYPE_MS = 1500
/** How long the program in front may take to fetch what it was told to paste, where nobody tells when it has. */
const FETCH_MS = 150
/** A key still held down would turn the paste into another shortcut, our own among them. */
const HELD_KEYS_STEP_MS = 25
const HELD_KEYS_MS = 5000

/** Parts of what the windows of terminals call themselves, and of editors to which Ctrl+V means what it does there. */
const TERMINALS =
  /term|konsole|kitty|alacritty|rxvt|tilix|guake|yakuake|ptyxis|ghostty|sakura|tilda|kgx|\.console"|"foot|"st(?:-|")|"emacs|"gvim/i

const HINTS: Partial<Record<NodeJS.Platform, string>> = {
  darwin:
    'Auto-paste needs Accessibility access — enable Vellumate in System Settings → Privacy & Security → Accessibility. Your clip is on the clipboard: press ⌘V.',
}

/**
 * What helps under Wayland. The large desktops press keys themselves, if their user lets them: GNOME asks that in words
 * which name no keys.
 */
function waylandHint({ XDG_CURRENT_DESKTOP = '' } = process.env): string {
  const isGnome = /GNOME/i.test(XDG_CURRENT_DESKTOP)
  const isLarge = isGnome || /KDE/i.test(XDG_CURRENT_DESKTOP)
  const where = isGnome ? ' Switch on “Allow Remote Interaction” in its window “Remote Desktop”.' : ''
  const need = isLarge
    ? `Auto-paste needs your permission to press keys: your desktop asks for it, at the latest after the next start of Vellumate.${where}`
    : 'Auto-paste needs wtype installed.'
  return `${need} Your clip is on the clipboard: press Ctrl+V.`
}

const NOT_RETURNED_HINT =
  'The window that you came from did not get the keyboard back. Your clip is on the clipboard: click there and press Ctrl+V.'
const LATE_HINT =
  'Clips chosen while your desktop asked for your permission were not pasted, so that they land in no other window. Paste them again.'
const OTHER_HINT = 'Auto-paste failed — your clip is on the clipboard: press Ctrl+V.'

/** Waits for held modifier keys, at most three times 50 ms, then presses Command and V. */
const MAC_PASTE = `
ObjC.import('CoreGraphics'); ObjC.import('Foundation');
const wait = (s) => $.NSThread.sleepForTimeInterval(s);
const held = () => $.CGEventSourceFlagsState($.kCGEventSourceStateHIDSystemState) & 0x1E0000;
for (let i = 0; i < 3 && held(); i++) wait(0.05);
wait(0.04);
const source = $.CGEventSourceCreate($.kCGEventSourceStateCombinedSessionState);
for (const down of [true, false]) {
  const key = $.CGEventCreateKeyboardEvent(source, 9, down);
  $.CGEventSetFlags(key, $.kCGEventFlagMaskCommand);
  $.CGEventPost($.kCGSessionEventTap, key);
}`

/** The keys in the words of each tool. Some programs miss them unless another key follows, here one that does nothing. */
const WTYPE: Record<PasteKeys, string[]> = {
  'Control+V': ['-M', 'ctrl', '-k', 'v', '-m', 'ctrl', '-k', 'VoidSymbol'],
  'Shift+Insert': ['-M', 'shift', '-k', 'Insert', '-m', 'shift', '-k', 'VoidSymbol'],
}

const POWERSHELL = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command']
const sendKeys = (sleepMs: number, keys: string) => [
  ...POWERSHELL,
  `$shell = New-Object -ComObject WScript.Shell; Start-Sleep -Milliseconds ${sleepMs}; $shell.SendKeys('${keys}')`,
]

const MAC_PANES = [
  'x-apple.systempreferences:com.apple.settings.PrivacySecurity.extension?Privacy_Accessibility',
  'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility',
] as const

export interface PasteAutomationDeps {
  desktop: Pick<Desktop, 'app' | 'clipboard' | 'dialogs' | 'keyboard'>
  events: PageEvents
  tools?: Tools
}

export type PasteAutomation = ReturnType<typeof createPasteAutomation>

/** Keystrokes into the program in front. */
export function createPasteAutomation({ desktop, events, tools = systemTools }: PasteAutomationDeps) {
  const { app, clipboard, dialogs, keyboard } = desktop
  const { platform, run } = tools
  let lastNoticeAt = 0
  let lastAnswerAt = 0
  let trustPoll: NodeJS.Timeout | undefined
  let awaitsKeys = false

  /**
   * Whether to paste for a terminal. It takes Ctrl+V for a character and pastes what is selected on Shift+Insert, so the
   * clipboard's text is selected for it. The usual Ctrl+Shift+V may be the shelf's own shortcut. Where nobody knows what is
   * in front, texts go that way: nearly all other programs paste on these keys, too.
   */
  async function prepareTerminal(): Promise<boolean> {
    if (platform !== 'linux') return false
    const name = await keyboard.windowInFront()
    if (name !== undefined && !TERMINALS.test(name)) return false
    const isText = await clipboard.select().catch(() => false)
    return name !== undefined || isText
  }

  const pasteKeys = async (): Promise<PasteKeys> => ((await prepareTerminal()) ? 'Shift+Insert' : 'Control+V')

  async function pressByDesktop(keys: PasteKeys): Promise<boolean> {
    const end = Date.now() + HELD_KEYS_MS
    let answer: PasteAnswer
    do {
      const began = Date.now()
      answer = await keyboard.pressPaste(keys)
      awaitsKeys = answer === 'held'
      if (Date.now() - began > ASKED_MS) lastAnswerAt = Date.now()
    } while (answer === 'held' && Date.now() < end)
    if (answer === 'outdated') notifyPasteFailed(LATE_HINT)
    return answer === true || answer === 'outdated'
  }

  /**
   * Whether a paste that was asked for then has waited until the user answered the desktop's question for another one:
   * by now the user may be anywhere. Tells so.
   */
  function isOutdated(askedAt: number): boolean {
    if (askedAt > lastAnswerAt) return false
    notifyPasteFailed(LATE_HINT)
    return true
  }

  async function pressPasteKeys(): Promise<boolean> {
    if (platform === 'darwin')
      return (await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MAC_PASTE], { limit: 3500 })).ok
    await waitForFreeKeys()
    if (platform === 'win32') return (await run('powershell.exe', sendKeys(120, '^v'), { limit: 2500 })).ok
    const keys = await pasteKeys()
    return (await run('wtype', WTYPE[keys], { limit: WTYPE_MS })).ok || pressByDesktop(keys)
  }

  /** Waits until the user has let go of the shortcut. */
  async function waitForFreeKeys(): Promise<void> {
    for (const end = Date.now() + HELD_KEYS_MS; Date.now() < end; await wait(HELD_KEYS_STEP_MS))
      if (!(awaitsKeys = await keyboard.modifiersHeld().catch(() => false))) return
  }

  async function paste(erased: number): Promise<void> {
    let reason = ''
    try {
      // The X server's keyboard does all in one go, whatever keys are held, and hears when the program in front is done.
      if (platform === 'linux' && !process.env.WAYLAND_DISPLAY)
        return void (await keyboard.pressPaste(await pasteKeys(), erased))
      await simulateBackspaces(erased)
      if (await pressPasteKeys()) return void (await wait(FETCH_MS))
    } catch (error) {
      reason = `: ${(error as Error).message}`
    } finally {
      awaitsKeys = false
    }
    overlayLog(`simulatePaste failed${reason}`)
    console.warn(`[paste-automation] the paste keys could not be pressed${reason}; the clip is on the clipboard`)
    notifyPasteFailed(reason && `Auto-paste failed${reason}. Your clip is on the clipboard: press Ctrl+V.`)
  }

  /**
   * Pastes in the place of the last characters. Settles, and never fails, when the program in front had time to fetch what
   * it shall paste, or nothing could be done. `isElsewhere`: the paste is meant for another program than ours.
   */
  async function simulatePaste({ isElsewhere = false, erased = 0 } = {}): Promise<void> {
    if (isElsewhere && !(await keyboard.hasReturned().catch(() => true))) {
      overlayLog('simulatePaste skipped: the window that was in front did not get the keyboard back')
      notifyPasteFailed(NOT_RETURNED_HINT)
      return
    }
    if (platform === 'darwin' && !app.isTrusted(false)) {
      overlayLog('simulatePaste skipped: Accessibility not granted')
      notifyPasteFailed()
      return
    }
    if (platform === 'darwin' || platform === 'win32' || platform === 'linux') await paste(erased)
  }

  async function simulateBackspaces(count: number): Promise<void> {
    if (!(count > 0)) return
    const times = String(Math.trunc(count))
    const script = `tell application "System Events" to repeat ${times} times\nkeystroke (ASCII character 127)\nend repeat`
    if (platform === 'darwin') await run('/usr/bin/osascript', ['-e', script], { limit: 2500 })
    else if (platform === 'win32') await run('powershell.exe', sendKeys(80, `{BACKSPACE ${times}}`), { limit: 3000 })
  }

  function notifyPasteFailed(reason = ''): void {
    const now = Date.now()
    if (now - lastNoticeAt < NOTICE_EVERY_MS) return
    lastNoticeAt = now
    const hint = reason || (process.env.WAYLAND_DISPLAY ? waylandHint() : (HINTS[platform] ?? OTHER_HINT))
    events.toOverlay('paste:failed', hint)
    if (dialogs.noticesSupported) void dialogs.notify({ title: 'Vellumate — auto-paste failed', body: hint })
  }

  async function openMacAccessibilitySettings(): Promise<void> {
    for (const pane of MAC_PANES) if ((await run('/usr/bin/open', [pane], { limit: 0 })).ok) return
    void dialogs.openExternal(MAC_PANES[0])
    const reveal =
      'tell application "System Settings" to reveal anchor "Privacy_Accessibility" of pane id "com.apple.settings.PrivacySecurity.extension"'
    await run('/usr/bin/osascript', ['-e', 'tell application "System Settings" to activate', '-e', reveal], {
      limit: 0,
    })
  }

  /** macOS lets a running program use the permission only after a restart. */
  function watchAccessibilityThenRelaunch(): void {
    if (platform !== 'darwin' || trustPoll || app.isTrusted(false)) return
    const startedAt = Date.now()
    trustPoll = setInterval(() => {
      const isGranted = Date.now() - startedAt <= TRUST_GIVE_UP_MS && app.isTrusted(false)
      if (!isGranted && Date.now() - startedAt <= TRUST_GIVE_UP_MS) return
      clearInterval(trustPoll)
      trustPoll = undefined
      if (!isGranted) return
      markCrashSessionClean()
      app.relaunch()
      app.exit(0)
    }, TRUST_POLL_MS)
  }

  function requestMacAccessibilityPermission(): boolean {
    if (app.isTrusted(false)) return true
    const answer = app.isTrusted(true)
    void openMacAccessibilitySettings()
    watchAccessibilityThenRelaunch()
    return answer
  }

  return {
    simulatePaste,
    /** Whether a paste waits until the user lets go of its shortcut. */
    awaitsKeys: () => awaitsKeys,
    isOutdated,
    notifyPasteFailed,
    openMacAccessibilitySettings,
    requestMacAccessibilityPermission,
  }
}
