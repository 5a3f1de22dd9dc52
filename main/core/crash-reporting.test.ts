import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { programFolder } from '../../platform/folders.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import type { CrashReport, SessionMarker } from './crash-reporting.ts'
import { sanitizeRemoteText, stackFrames } from './crash-text.ts'
import { getDeviceId, getDeviceName } from './device-identity.ts'
import { overlayLog } from './overlay-log.ts'
import { processorTime } from '../../test/processor-time.ts'

const dataFolder = emptyDataFolder()
const logs = (name: string) => join(dataFolder(), 'logs', name)
const readLog = (name: string) => readFileSync(logs(name), 'utf8')
const readMarker = (): SessionMarker => JSON.parse(readLog('session.json'))

function writeLog(name: string, content: object | string) {
  mkdirSync(join(dataFolder(), 'logs'), { recursive: true })
  writeFileSync(logs(name), typeof content === 'string' ? content : JSON.stringify(content))
}

/** A new run of the program. */
async function loadReporter() {
  vi.resetModules()
  return await import('./crash-reporting.ts')
}

let stop = () => {}
afterEach(() => {
  stop()
  vi.useRealTimers()
})

/** A place that takes reports. */
async function receiveReports(): Promise<CrashReport[]> {
  const reports: CrashReport[] = []
  const server = createServer(async (request, response) => {
    reports.push(JSON.parse(Buffer.concat(await request.toArray()).toString()))
    response.end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  stop = () => void server.close()
  vi.stubEnv('VELLUMATE_CRASH_ENDPOINT', `http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  return reports
}

test('errors are logged, and reported at most once a minute while the user allows it', async () => {
  const reports = await receiveReports()
  const { recordError, setCrashReportingEnabled, addCrashBreadcrumb } = await loadReporter()
  recordError('before', new Error('not sent'))
  setCrashReportingEnabled(true)
  addCrashBreadcrumb('app', 'opened /home/ann/it!', 'ann@example.com')
  addCrashBreadcrumb('app', '')
  recordError('database_open', Object.assign(new TypeError('no /home/ann/x'), { code: 'SQLITE_BUSY' }), { fatal: true })
  recordError('second', 'plain words')
  await until(() => expect(reports).toHaveLength(1))
  expect(reports[0]).toMatchObject({
    scope: 'database_open',
    severity: 'fatal',
    fatal: true,
    process: 'desktop-main',
    environment: 'development',
    safeMode: false,
    breadcrumbs: [
      { action: 'error_recorded', detail: 'before' },
      { action: 'opened__file_', detail: '[email]' },
      { action: 'error_recorded', detail: 'database_open' },
    ],
  })
  expect(reports[0]!.message).toMatch(/^TypeError: no \[file\]\n/)
  for (const own of [getDeviceId(), getDeviceName()]) expect(JSON.stringify(reports[0])).not.toContain(own)
  expect(reports[0]!.frames[0]).toMatchObject({ file: 'main/core/crash-reporting.test.ts', inApp: true })
  expect(readLog('crash.log')).toMatch(
    /^\[\d{4}-.*Z\] \[before\]\nError: not sent\n[^]*\] \[second\]\nplain words\n\n$/,
  )
})

test('a log that grew too large is set aside', async () => {
  const much = 'x'.repeat(2 * 1024 * 1024 + 1)
  for (const name of ['crash.log', 'overlay.log']) writeLog(name, much)
  const { recordError } = await loadReporter()
  recordError('scope', 'after')
  overlayLog('after')
  expect(readLog('crash.log')).toMatch(/\] \[scope\]\nafter\n\n$/)
  expect(readLog('overlay.log')).toMatch(/^\[.*\] after\n$/)
  for (const name of ['crash.log.1', 'overlay.log.1']) expect(readLog(name) === much).toBe(true)
})

test('two crashes in a row turn safe mode on, a clean end turns it off', async () => {
  vi.useFakeTimers()
  const runs: boolean[] = []
  for (const end of ['crash', 'crash', 'quit', 'quit']) {
    const reporter = await loadReporter()
    reporter.startCrashSession()
    runs.push(reporter.isCrashSafeMode())
    vi.advanceTimersByTime(60_000)
    expect(readMarker()).toMatchObject({ status: 'running', lastSeenAt: Date.now() })
    if (end === 'quit') reporter.markCrashSessionClean()
  }
  expect(runs).toEqual([false, false, true, false])
  expect(readMarker().status).toBe('ended')
  expect(JSON.parse(readLog('crash-loop.json'))).toEqual({ consecutiveUncleanExits: 0, lastUncleanExitAt: null })
})

test('an unclean end is written down, and reported with what led to it', async () => {
  const reports = await receiveReports()
  const lastSeenAt = Date.now() - 2 * 3_600_000
  const breadcrumbs = [{ at: 1, category: 'window', action: 'rebuilt', detail: null }]
  writeLog('session.json', { sessionId: 'x', status: 'running', startedAt: lastSeenAt - 200, lastSeenAt, breadcrumbs })
  const { setCrashReportingEnabled, startCrashSession } = await loadReporter()
  setCrashReportingEnabled(true)
  startCrashSession()
  await until(() => expect(reports).toHaveLength(1))
  expect(reports[0]).toMatchObject({ scope: 'previous-session-unclean-exit', occurredAt: lastSeenAt, fatal: true })
  expect(reports[0]!.message).toContain('ended unexpectedly after 1s.')
  expect(readLog('crash.log')).toContain(`after 1s. Last seen at ${new Date(lastSeenAt).toISOString()}.`)
  expect(reports[0]!.breadcrumbs.map(({ action }) => action)).toEqual(['rebuilt', 'previous_session_unclean'])
})

test('a session starts whatever the last one left, and wherever it cannot write', async () => {
  writeLog('session.json', '{"sessionId": "x", "breadcr')
  writeLog('crash-loop.json', 'null')
  const { startCrashSession, isUncleanPreviousSession } = await loadReporter()
  startCrashSession()
  expect(readMarker().status).toBe('running')

  const previous = { sessionId: 'x', status: 'running' as const, lastSeenAt: 0 }
  expect(isUncleanPreviousSession(previous, 'y', 24 * 3_600_000 - 1)).toBe(true)
  expect(isUncleanPreviousSession(previous, 'y', 24 * 3_600_000)).toBe(false)
  expect(isUncleanPreviousSession(previous, 'x', 1)).toBe(false)
  expect(isUncleanPreviousSession({ ...previous, lastSeenAt: undefined }, 'y', 1)).toBe(false)

  writeFileSync(join(dataFolder(), '..', 'a-file'), '')
  vi.stubEnv('XDG_CONFIG_HOME', join(dataFolder(), '..', 'a-file'))
  const blocked = await loadReporter()
  vi.spyOn(console, 'warn').mockReturnValue()
  expect(() => blocked.startCrashSession()).not.toThrow()
  expect(() => blocked.recordError('scope', new Error('x'))).not.toThrow()
})

test('a closed pipe is no error', async () => {
  const { isEpipeError } = await loadReporter()
  const broken = [
    { code: 'EPIPE' },
    { errno: 'EPIPE' },
    new Error('write EPIPE'),
    { syscall: 'write', message: 'EPIPE!' },
  ]
  expect(broken.every(isEpipeError)).toBe(true)
  expect([null, 'write EPIPE', new Error('EPIPE'), { code: 'ENOENT' }].some(isEpipeError)).toBe(false)
})

test.each([
  [`img data:image/png;base64,${'iVBORw0K'.repeat(20)}); end`, 'img [data-url]); end'],
  [`key ${'Ab1/'.repeat(30)}== end`, 'key [encoded-data] end'],
  ['https://x.org/a?Signature=ab%20c&size=3', 'https://x.org/a?Signature=[redacted]&size=3'],
  ['open C:\\Users\\Ann Lee\\clips.db', 'open [file]'],
  ["ENOENT: no such file, open '/media/Ann's stick/plan.pdf'", "ENOENT: no such file, open '…'"],
  ['Unexpected token \'h\', "hunter2" is not valid JSON', 'Unexpected token \'…\', "…" is not valid JSON'],
  ["Cannot read properties of undefined (reading 'length')", "Cannot read properties of undefined (reading 'length')"],
  ['no C:\\Users\\ann here', 'no ~ here'],
  ['file:///Users/ann/a.ts:3:4 and /home/ann/b', 'file://~/a.ts:3:4 and [file]'],
  ['to jörg.x+y@mail.example.co.uk, now', 'to [email], now'],
  ['a\0b', 'ab'],
])('%j leaves this computer as %j', (text, expected) => {
  expect(sanitizeRemoteText(text)).toBe(expected)
})

test.each(['a', '@', 'a@', 'a.', 'data:', 'a/', 'C:\\Users\\', '/home/', '?key=', ' '])(
  'a megabyte of %j is cleaned in no time',
  (part) => {
    const text = part.repeat(1_000_000 / part.length)
    const before = processorTime()
    sanitizeRemoteText(text)
    expect(processorTime() - before).toBeLessThan(1000)
  },
)

test('frames tell our own code from others', () => {
  const stack = `Error: x
    at open (file://${programFolder()}/main/library/store.ts:10:5)
    at D:\\build\\packages\\shared\\clip.ts:1:2
    at async run (node:internal/process/task_queues:95:5)
    at <anonymous>`
  expect(stackFrames(stack)).toEqual([
    { functionName: 'open', file: 'main/library/store.ts', inApp: true, line: 10, column: 5 },
    { functionName: null, file: 'packages/shared/clip.ts', inApp: true, line: 1, column: 2 },
    { functionName: 'async run', file: 'process/task_queues', inApp: false, line: 95, column: 5 },
  ])
})
