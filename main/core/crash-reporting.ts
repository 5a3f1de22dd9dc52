import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { release } from 'node:os'
import { APP_VERSION } from '../../packages/shared/app-constants.ts'
import type { AppInfo } from '../../platform/app.ts'
import { clientId } from './analytics.ts'
import { callAnonymously } from './backend-functions.ts'
import { CRASH_ENDPOINT, isBackendConfigured } from './configuration.ts'
import { sanitizeRemoteText, stackFrames } from './crash-text.ts'
import { appendToLog, logFile } from './log-files.ts'
import { writeWholeFile } from './whole-files.ts'

export { sanitizeRemoteText } from './crash-text.ts'

const MAX_LOG_ENTRY = 20_000
const MAX_BREADCRUMBS = 30
const REPORT_MIN_INTERVAL_MS = 60_000
const SEND_LIMIT_MS = 15_000
const HEARTBEAT_MS = 60_000
/** An unclean end longer ago than this says nothing about a program that keeps crashing. */
const UNCLEAN_WINDOW_MS = 24 * 3_600_000
const SAFE_MODE_AFTER = 2

/** One step of what led to an error. */
export interface Breadcrumb {
  at: number
  category: string
  action: string
  detail: string | null
}

export interface SessionMarker {
  sessionId: string
  startedAt: number
  lastSeenAt: number
  status: 'running' | 'ended'
  appVersion: string
  breadcrumbs: Breadcrumb[]
}

interface RecordErrorOptions {
  fatal?: boolean
  severity?: string
  /** Which process failed: "desktop-main" unless said. */
  process?: string
}

type Runtime = Pick<AppInfo, 'isPackaged' | 'versions'>

const sessionId = randomUUID()
let runtime: Runtime = { isPackaged: false, versions: { node: process.versions.node } }
let isReporting = false
let isSafeMode = false
let startedAt = 0
let heartbeat: NodeJS.Timeout | undefined
let breadcrumbs: readonly Breadcrumb[] = []
let lastReportAt = 0

/** True for a run that follows two crashes: whatever could crash again and can be done without stays off. */
export function isCrashSafeMode(): boolean {
  return isSafeMode
}

export function setCrashReportingEnabled(enabled: boolean): void {
  isReporting = enabled
}

/** For steps that cannot matter to anyone but us: diagnostics never add a failure of their own. */
function quietly(step: () => void): void {
  try {
    step()
  } catch (error) {
    console.warn('[diagnostics] a step failed:', error)
  }
}

export function addCrashBreadcrumb(category: string, action: string, detail?: unknown): void {
  quietly(() => {
    // Cleaned first: a folder of the user's is not recognised without its slashes.
    const name = sanitizeRemoteText(action, 64).replace(/[^A-Za-z\d:_-]/g, '_')
    if (!name) return
    const crumb = {
      at: Date.now(),
      category,
      action: name,
      detail: detail == null ? null : sanitizeRemoteText(detail, 100),
    }
    breadcrumbs = [...breadcrumbs, crumb].slice(-MAX_BREADCRUMBS)
  })
}

const writeDown = (scope: string, error: unknown) =>
  appendToLog('crash.log', `[${scope}]\n${sanitizeRemoteText(error, MAX_LOG_ENTRY)}\n`)

function systemFacts() {
  // The account knows this device by another id, and neither report may lead to the account.
  const deviceId = clientId()
  return {
    sessionId,
    installId: deviceId,
    deviceId,
    platform: `${process.platform} ${release()}`,
    appVersion: APP_VERSION,
    environment: runtime.isPackaged ? 'production' : 'development',
  }
}

function crashReport(scope: string, error: unknown, options: RecordErrorOptions, occurredAt: number) {
  const stack = error instanceof Error ? sanitizeRemoteText(error.stack ?? '') : null
  const versions = Object.entries({ ...runtime.versions, v8: process.versions.v8 })
  return {
    ...systemFacts(),
    eventId: randomUUID(),
    scope,
    message: sanitizeRemoteText(error, 1200),
    stack,
    frames: stack ? stackFrames(stack) : [],
    breadcrumbs,
    severity: options.fatal ? 'fatal' : (options.severity ?? 'error'),
    fatal: options.fatal === true,
    process: options.process ?? 'desktop-main',
    buildVersion: APP_VERSION,
    release: `vellumate-desktop@${APP_VERSION}`,
    osVersion: release(),
    architecture: process.arch,
    runtime: versions.map(([name, version]) => `${name} ${version}`).join('; '),
    occurredAt,
    safeMode: isSafeMode,
  }
}

export type CrashReport = ReturnType<typeof crashReport>

async function post(url: string, report: CrashReport): Promise<void> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(report),
    signal: AbortSignal.timeout(SEND_LIMIT_MS),
  })
  await response.arrayBuffer()
}

function sendReport(scope: string, error: unknown, options: RecordErrorOptions, occurredAt = Date.now()): void {
  if (!isReporting || (!CRASH_ENDPOINT && !isBackendConfigured)) return
  const now = Date.now()
  if (now - lastReportAt < REPORT_MIN_INTERVAL_MS) return
  // Also when sending fails: a program that fails in a loop must not knock in one.
  lastReportAt = now
  const report = crashReport(scope, error, options, occurredAt)
  const sending = CRASH_ENDPOINT ? post(CRASH_ENDPOINT, report) : callAnonymously('reportCrash', report)
  sending.catch(() => {})
}

function reportHealth(state: 'started' | 'healthy' | 'ended'): void {
  if (!isReporting || !isBackendConfigured) return
  quietly(() => void callAnonymously('reportSessionHealth', { ...systemFacts(), state }).catch(() => {}))
}

/** The sink for failures that nobody expected. Never throws. */
export function recordError(scope: string, error: unknown, options: RecordErrorOptions = {}): void {
  quietly(() => writeDown(scope, error))
  addCrashBreadcrumb('system', 'error_recorded', scope)
  quietly(() => sendReport(scope, error, options))
}

/** A reader that went away, such as a closed terminal, is no failure of ours. */
export function isEpipeError(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false
  const { code, errno, syscall, message } = error as Record<string, unknown>
  if (code === 'EPIPE' || errno === 'EPIPE') return true
  if (typeof message !== 'string') return false
  return message.includes('write EPIPE') || (syscall === 'write' && message.includes('EPIPE'))
}

/** Keeps the core running through failures that nobody caught. First thing at start. */
export function installCrashHandlers(app?: Runtime): void {
  if (app) runtime = app
  const handle = (scope: string) => (error: unknown) => {
    if (!isEpipeError(error)) recordError(scope, error, { process: 'desktop-main', severity: 'error' })
  }
  process.on('uncaughtException', handle('uncaughtException'))
  process.on('unhandledRejection', handle('unhandledRejection'))
}

function readJson<Content>(name: string): Partial<Content> | null {
  try {
    const content: unknown = JSON.parse(readFileSync(logFile(name), 'utf8'))
    return typeof content === 'object' ? content : null
  } catch {
    // Missing or damaged: the last run tells nothing.
    return null
  }
}

function writeJson(name: string, content: object): void {
  quietly(() => writeWholeFile(logFile(name), JSON.stringify(content, null, 2)))
}

function writeMarker(status: SessionMarker['status']): void {
  const marker = { sessionId, startedAt, lastSeenAt: Date.now(), status, appVersion: APP_VERSION, breadcrumbs }
  writeJson('session.json', marker satisfies Omit<SessionMarker, 'breadcrumbs'>)
}

/** Whether the run that left this marker ended without saying so, not long ago. */
export function isUncleanPreviousSession(
  previous: Partial<SessionMarker> | null,
  currentSessionId: string,
  now: number,
): boolean {
  if (!previous || previous.status !== 'running' || previous.sessionId === currentSessionId) return false
  const age = now - (previous.lastSeenAt ?? NaN)
  return age >= 0 && age < UNCLEAN_WINDOW_MS
}

function takeOver(previous: Partial<SessionMarker>): void {
  const trail = (Array.isArray(previous.breadcrumbs) ? previous.breadcrumbs : []).slice(-MAX_BREADCRUMBS)
  breadcrumbs = [...trail, ...breadcrumbs].slice(-MAX_BREADCRUMBS)
  addCrashBreadcrumb('app', 'previous_session_unclean', `last=${trail.at(-1)?.action ?? 'unknown'}`)
  const { startedAt: from = 0, lastSeenAt: to = 0 } = previous
  const seconds = Math.max(1, Math.round((to - from) / 1000))
  const scope = 'previous-session-unclean-exit'
  const error = new Error(`Previous Vellumate session ended unexpectedly after ${seconds}s.`)
  // What was killed, or crashed outside of our code, could leave no line itself.
  quietly(() => writeDown(scope, `${error.message} Last seen at ${new Date(to).toISOString()}.`))
  sendReport(scope, error, { fatal: true, process: 'desktop-main' }, to)
}

/** Finds out how the last run ended, and leaves word of this one. */
export function startCrashSession(): void {
  if (startedAt) return
  startedAt = Date.now()
  quietly(() => {
    const previous = readJson<SessionMarker>('session.json')
    const loop = readJson<{ consecutiveUncleanExits: number; lastUncleanExitAt: number | null }>('crash-loop.json')
    let exits = Number.isInteger(loop?.consecutiveUncleanExits) ? loop!.consecutiveUncleanExits! : 0
    let lastUncleanExitAt = loop?.lastUncleanExitAt ?? null
    const isUnclean = isUncleanPreviousSession(previous, sessionId, startedAt)
    if (isUnclean) {
      exits += 1
      lastUncleanExitAt = previous!.lastSeenAt!
    }
    isSafeMode = exits >= SAFE_MODE_AFTER
    writeJson('crash-loop.json', { consecutiveUncleanExits: exits, lastUncleanExitAt })
    if (isUnclean) takeOver(previous!)
  })
  addCrashBreadcrumb('app', 'session_started', isSafeMode ? 'safe-mode' : 'normal')
  writeMarker('running')
  reportHealth('started')
  heartbeat = setInterval(() => {
    addCrashBreadcrumb('app', 'heartbeat')
    writeMarker('running')
    reportHealth('healthy')
  }, HEARTBEAT_MS)
  heartbeat.unref()
}

/** The user quit, the program did not crash. */
export function markCrashSessionClean(): void {
  if (!startedAt) return
  clearInterval(heartbeat)
  addCrashBreadcrumb('app', 'session_ended')
  writeMarker('ended')
  writeJson('crash-loop.json', { consecutiveUncleanExits: 0, lastUncleanExitAt: null })
  reportHealth('ended')
}
