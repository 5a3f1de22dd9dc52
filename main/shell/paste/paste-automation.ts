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
const LINUX_TOOL_MS = 1500
/** A key still held down would turn the paste into another shortcut, our own among them. */
const HELD_KEYS_STEP_MS = 25
const HELD_KEYS_MS = 5000

/** Parts of what the windows of terminals call themselves. */
const TERMINALS =
  /term|konsole|kitty|alacritty|rxvt|tilix|guake|yakuake|ptyxis|ghostty|sakura|tilda|kgx|\.console"|"foot|"st(?:-|")/i

const HINTS: Partial<Record<NodeJS.Platform, string>> = {
  darwin:
    'Auto-paste needs Accessibility access — enable Vellumate in System Settings → Privacy & Security → Accessibility. Your clip is on the clipboard: press ⌘V.',
}

/**
 * What helps on a Linux desktop. The large Wayland desktops press keys themselves, if their user lets them: GNOME asks that
 * in words which name no keys.
 */
function linuxHint({ WAYLAND_DISPLAY, XDG_CURRENT_DESKTOP = '' } = process.env): string {
  const isGnome = /GNOME/i.test(XDG_CURRENT_DESKTOP)
  const isLarge = isGnome || /KDE/i.test(XDG_CURRENT_DESKTOP)
  const where = isGnome ? ' Switch on “Allow Remote Interaction” in its window “Remote Desktop”.' : ''
  const need = !WAYLAND_DISPLAY
    ? 'Auto-paste needs xdotool installed.'
    : isLarge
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
const XDOTOOL: Record<PasteKeys, string> = { 'Control+V': 'ctrl+v', 'Shift+Insert': 'shift+Insert' }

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
  desktop: Pick<Desktop, 'app' | 'clipboard' | 'dialogs' | 'keyboard' | 'screen'>
  events: PageEvents
  tools?: Tools
}

export type PasteAutomation = ReturnType<typeof createPasteAutomation>

/** Keystrokes into the program in front. */
export function createPasteAutomation({ desktop, events, tools = systemTools }: PasteAutomationDeps) {
  const { app, clipboard, dialogs, keyboard, screen } = desktop
  const { platform, run } = tools
  let lastNoticeAt = 0
  let lastAnswerAt = 0
  let trustPoll: NodeJS.Timeout | undefined

  async function isX11WindowInFront(): Promise<boolean> {
    // In front of a native window some desktops name another, without a title, that nobody sees.
    const { stdout } = await run('xdotool', ['getactivewindow', 'getwindowname'], { limit: LINUX_TOOL_MS })
    return stdout.toString('utf8').trim() !== ''
  }

  /** What the window in front calls itself, in quotation marks; undefined where the desktop tells nobody. */
  async function nameInFront(): Promise<string | undefined> {
    if (process.env.WAYLAND_DISPLAY) {
      const front = await screen.activeWindow()
      return front ? `"${front.program}"` : undefined
    }
    // Asked over a socket, as here, bash would read the user's own set-up first: that can take seconds.
    const ask = ['--norc', '-c', 'xprop -id "$(xdotool getactivewindow)" WM_CLASS 2>/dev/null']
    return (await run('bash', ask, { limit: LINUX_TOOL_MS })).stdout.toString('utf8')
  }

  /**
   * Whether to paste for a terminal. It takes Ctrl+V for a character and pastes what is selected on Shift+Insert, so the
   * clipboard's text is selected for it. The usual Ctrl+Shift+V may be the shelf's own shortcut. Where nobody knows what is
   * in front, texts go that way: nearly all other programs paste on these keys, too.
   */
  async function prepareTerminal(): Promise<boolean> {
    if (platform !== 'linux') return false
    const name = await nameInFront()
    if (name !== undefined && !TERMINALS.test(name)) return false
    const isText = await clipboard.select().catch(() => false)
    return name !== undefined || isText
  }

  async function pressByDesktop(keys: PasteKeys): Promise<boolean> {
    const end = Date.now() + HELD_KEYS_MS
    let answer: PasteAnswer
    do {
      const began = Date.now()
      answer = await keyboard.pressPaste(keys).catch(() => false)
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

  async function pressPasteKeys(areKeysHeld: boolean): Promise<boolean> {
    if (platform === 'darwin')
      return (await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MAC_PASTE], { limit: 3500 })).ok
    if (platform === 'win32') return (await run('powershell.exe', sendKeys(120, '^v'), { limit: 2500 })).ok
    // Lifts the held keys for the moment. Let go of in that very moment they would stay down, so it is the last resort.
    const lifting = areKeysHeld ? ['--clearmodifiers'] : []
    const keys: PasteKeys = (await prepareTerminal()) ? 'Shift+Insert' : 'Control+V'
    const byX11 = async () => (await run('xdotool', ['key', ...lifting, XDOTOOL[keys]], { limit: LINUX_TOOL_MS })).ok
    const byWayland = async () => (await run('wtype', WTYPE[keys], { limit: LINUX_TOOL_MS })).ok
    // Under Wayland xdotool answers that all is well also when it reaches no window.
    const ways = process.env.WAYLAND_DISPLAY
      ? [byWayland, () => pressByDesktop(keys), async () => (await isX11WindowInFront()) && byX11()]
      : [byX11, byWayland]
    for (const press of ways) if (await press()) return true
    console.warn(
      '[paste-automation] Linux auto-paste needs xdotool (X11) or wtype (Wayland) installed; item was still copied to the clipboard.',
    )
    return false
  }

  /** Waits until the user has let go of the shortcut; true when keys are still held. */
  async function waitForFreeKeys(): Promise<boolean> {
    if (platform === 'darwin') return false // The script does it by itself.
    const end = Date.now() + HELD_KEYS_MS
    while (await keyboard.modifiersHeld().catch(() => false)) {
      if (Date.now() > end) return true
      await wait(HELD_KEYS_STEP_MS)
    }
    return false
  }

  async function paste(): Promise<void> {
    if (await pressPasteKeys(await waitForFreeKeys())) return
    overlayLog('simulatePaste failed: the keystroke could not be sent')
    notifyPasteFailed()
  }

  /**
   * Settles, and never fails, when the keys have been sent or nothing could be done. `isElsewhere`: the paste is meant
   * for another program than ours.
   */
  async function simulatePaste({ isElsewhere = false } = {}): Promise<void> {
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
    if (platform === 'darwin' || platform === 'win32' || platform === 'linux') await paste()
  }

  async function simulateBackspaces(count: number): Promise<void> {
    if (!(count > 0)) return
    const times = String(Math.trunc(count))
    const script = `tell application "System Events" to repeat ${times} times\nkeystroke (ASCII character 127)\nend repeat`
    if (platform === 'darwin') await run('/usr/bin/osascript', ['-e', script], { limit: 2500 })
    else if (platform === 'win32') await run('powershell.exe', sendKeys(80, `{BACKSPACE ${times}}`), { limit: 3000 })
    else await run('xdotool', ['key', '--repeat', times, 'BackSpace'], { limit: 2000 })
  }

  function notifyPasteFailed(hint = platform === 'linux' ? linuxHint() : (HINTS[platform] ?? OTHER_HINT)): void {
    const now = Date.now()
    if (now - lastNoticeAt < NOTICE_EVERY_MS) return
    lastNoticeAt = now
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
    isOutdated,
    simulateBackspaces,
    prepareTerminal,
    notifyPasteFailed,
    openMacAccessibilitySettings,
    requestMacAccessibilityPermission,
  }
}
