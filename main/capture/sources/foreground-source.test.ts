import { beforeEach, expect, it, vi } from 'vitest'
import type { Tools } from '../../core/processes.ts'
import { getBrowserUrlScript, parseMacForegroundOutput, refineMacAppName } from './foreground-mac.ts'
import { sanitizeSourceUrl } from './foreground-record.ts'
import { getForegroundSourceAsync, getLastExternalSource, isOwnAppSource } from './foreground-source.ts'
import { parseWindowsForegroundOutput } from './foreground-windows.ts'

const self = { name: 'Vellumate', execPath: '/Applications/Vellumate.app/Contents/MacOS/Vellumate' }

/** Tools that give these answers in turn, and nothing after the last. */
function recorded(platform: NodeJS.Platform, ...answers: (string | null)[]) {
  const calls: string[][] = []
  const tools: Tools = {
    platform,
    run: async (file, args) => {
      calls.push([file, ...args])
      const answer = answers.shift() ?? null
      return { ok: answer !== null, stdout: Buffer.from(answer ?? '') }
    },
  }
  return { tools, calls }
}

let hours = 0

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: ++hours * 3_600_000 })
  return () => vi.useRealTimers()
})

it('asks the system once for a burst, and again 800 ms after the lookup began', async () => {
  const { tools, calls } = recorded('win32', 'notepad|C:\\notepad.exe|Notepad|a', 'calc|C:\\calc.exe|Calc|b')
  const first = await getForegroundSourceAsync(self, tools)
  vi.advanceTimersByTime(799)
  expect(await getForegroundSourceAsync(self, tools)).toBe(first)
  vi.advanceTimersByTime(1)
  expect(await getForegroundSourceAsync(self, tools)).toMatchObject({ appName: 'Calc' })
  expect(calls).toHaveLength(2)
})

it('remembers where the user worked before this application came to the front', async () => {
  const { tools } = recorded('win32', 'notepad|C:\\notepad.exe|Notepad|a', 'vellumate|C:\\v.exe|Vellumate|Shelf')
  await getForegroundSourceAsync(self, tools)
  vi.advanceTimersByTime(900)
  expect(isOwnAppSource(await getForegroundSourceAsync(self, tools), self)).toBe(true)
  expect(getLastExternalSource()).toMatchObject({ appName: 'Notepad', windowTitle: 'a' })
})

it('reads a macOS browser with its page, asking only that browser', async () => {
  const { tools, calls } = recorded(
    'darwin',
    'Google Chrome|/Applications/Google Chrome.app/|com.google.Chrome|News | Today\n',
    ' https://example.com\n',
  )
  expect(await getForegroundSourceAsync(self, tools)).toEqual({
    appName: 'Google Chrome',
    processName: 'Google Chrome',
    appPath: '/Applications/Google Chrome.app/',
    bundleId: 'com.google.Chrome',
    appIcon: null,
    sourceUrl: 'https://example.com/',
    windowTitle: 'News | Today',
  })
  expect(calls[1]).toEqual([
    'osascript',
    '-e',
    'tell application id "com.google.Chrome" to get URL of active tab of front window',
  ])
})

it('reads a Windows browser in any case, and no address bar of other programs', async () => {
  const browser = recorded('win32', 'MSEdge|C:\\edge.exe|Microsoft Edge|A | B\r\n', 'https://example.com/x\r\n')
  expect(await getForegroundSourceAsync(self, browser.tools)).toMatchObject({
    appName: 'Microsoft Edge',
    sourceUrl: 'https://example.com/x',
    windowTitle: 'A | B',
  })
  vi.advanceTimersByTime(900)
  const editor = recorded('win32', 'code|C:\\code.exe||x', 'https://example.com/')
  expect(await getForegroundSourceAsync(self, editor.tools)).toMatchObject({ appName: 'code', sourceUrl: null })
  expect(editor.calls).toHaveLength(1)
})

it.each(['darwin', 'win32', 'linux', 'freebsd'] as const)(
  'knows nothing on %s when no tool answers',
  async (system) => {
    const source = await getForegroundSourceAsync(self, recorded(system).tools)
    expect(Object.values(source).every((field) => field === null)).toBe(true)
  },
)

it('asks the window for its class where its process is in a sandbox', async () => {
  // As numbered in the sandbox: outside, it is a part of the kernel.
  const { tools } = recorded('linux', '4194310', '2', 'Passwords', 'WM_CLASS(STRING) = "vault", "Sealed Vault"\n')
  expect(await getForegroundSourceAsync(self, tools)).toMatchObject({
    appName: 'Sealed Vault',
    processName: null,
    appPath: null,
    windowTitle: 'Passwords',
  })
})

it('tells of one window on Linux while the user goes to another', async () => {
  let looks = 0
  const run: Tools['run'] = async (_file, args) => {
    const window = args[0] === 'getactivewindow' ? ++looks : args.at(-1)
    return { ok: true, stdout: Buffer.from(args.includes('getwindowname') ? `Window ${window}` : String(window)) }
  }
  expect(await getForegroundSourceAsync(self, { platform: 'linux', run })).toMatchObject({ windowTitle: 'Window 1' })
  expect(looks).toBe(1)
})

it('falls back to the window class on Linux', async () => {
  const { tools } = recorded('linux', null, 'WM_CLASS(STRING) = "navigator", "Firefox"\n')
  expect(await getForegroundSourceAsync(self, tools)).toMatchObject({ appName: 'Firefox', appPath: null })
})

it.each([
  ['ELECTRON', '/Applications/Notes.app/', 'Notes'],
  ['Slack Helper (GPU)', '/Applications/Slack.app/Contents/MacOS/Slack Helper', 'Slack'],
  ['', '/A/Outer.app/Contents/Frameworks/Inner.app/Contents/MacOS/x', 'Inner'],
  ['helperize', '/Applications/Other.app', 'helperize'],
  ['Electron', '/usr/local/bin/electron', 'Electron'],
])('names the macOS process "%s" at %s "%s"', (name, path, expected) => {
  expect(refineMacAppName(name, path)).toBe(expected)
})

it('asks a browser by its name when its bundle is not known, and nothing else', () => {
  expect(getBrowserUrlScript('Safari', 'com.example" & (do shell script "x")')).toBe(
    'tell application "Safari" to get URL of front document',
  )
  expect(getBrowserUrlScript('Sneaky" to quit --', null)).toBeNull()
  expect(parseMacForegroundOutput('')).toMatchObject({ appName: null, windowTitle: null })
})

it('prefers the process name to what Windows calls its hosts', () => {
  expect(parseWindowsForegroundOutput('RuntimeBroker|C:\\r.exe|Runtime BROKER|').appName).toBe('RuntimeBroker')
})

it('recognises itself by name, runtime, bundle and path', () => {
  const none = { appName: null, bundleId: null, appPath: null }
  expect(isOwnAppSource({ ...none, appName: ' vellumate ' }, self)).toBe(true)
  expect(isOwnAppSource({ ...none, appName: 'electron' }, self)).toBe(true)
  expect(isOwnAppSource({ ...none, bundleId: 'com.brennavik.vellumate' }, self)).toBe(true)
  expect(isOwnAppSource({ ...none, appPath: '/Applications/Vellumate.app' }, self)).toBe(true)
  expect(isOwnAppSource({ ...none, appPath: '/Applications' }, self)).toBe(false)
  expect(isOwnAppSource(none, { name: '', execPath: '' })).toBe(false)
})

it.each([
  [' http://example.com ', 'http://example.com/'],
  ['example.com/path', null],
  ['file:///etc/passwd', null],
  ['missing value', null],
])('takes the address "%s" as %s', (raw, expected) => {
  expect(sanitizeSourceUrl(raw)).toBe(expected)
})
