import { randomInt } from 'node:crypto'
import { DESKTOP_VERSION } from '../../packages/shared/app-constants.ts'
import type { AnalyticsEventInput } from '../../packages/shared/vellumate-api.ts'
import { callBackend } from './backend-functions.ts'
import { isBackendConfigured, USAGE_COLLECTOR_URL } from './configuration.ts'
import { PersistedStore } from './persisted-store.ts'
import { getSettings } from './settings-store.ts'

/** Something that the user did. Never what was copied. */
export interface AnalyticsEvent {
  type: string
  platform?: string
  /** Path of a screen. */
  path?: string
  referrer?: string
  uid?: string
  stepId?: string
  stepIndex?: number
  variant?: string
  kind?: string
  action?: string
  count?: number
  code?: string
  /** Other fields are not sent. */
  [other: string]: unknown
}

/** Event types that the collector knows, by its names for them. */
export const GA4_NAME: Readonly<Record<string, string>> = {
  page_view: 'page_view',
  download: 'download',
  onboard_start: 'onboarding_start',
  onboard_step: 'onboarding_step',
  onboard_complete: 'onboarding_complete',
  review_prompted: 'review_prompted',
  review_submitted: 'review_submitted',
  app_launch: 'app_launch',
  app_foreground: 'app_foreground',
  app_background: 'app_background',
  clipboard_copy: 'clipboard_copy',
  clipboard_paste: 'clipboard_paste',
  overlay_open: 'overlay_open',
  overlay_close: 'overlay_close',
  search_performed: 'search_performed',
  ai_action: 'ai_action',
  snippet_inserted: 'snippet_inserted',
  text_expansion_fired: 'text_expansion_fired',
  sync_event: 'sync_event',
  settings_changed: 'settings_changed',
  shortcut_used: 'shortcut_used',
  app_error: 'app_error',
  update_available: 'update_available',
  update_installed: 'update_installed',
  sign_in: 'login',
  day_1_return: 'day_1_return',
  day_7_return: 'day_7_return',
  day_30_return: 'day_30_return',
  capture_health: 'capture_health',
}

/** Characters that are sent of each text. */
const TEXT_LIMITS = {
  path: 200,
  referrer: 200,
  uid: Infinity,
  stepId: 64,
  variant: 32,
  kind: 24,
  action: 48,
  code: 64,
} as const

const NUMBERS = ['stepIndex', 'count'] as const

/** The collector's names of our fields. `uid` and `referrer` are for the backend alone. */
const PARAMETER_NAMES: Readonly<Record<string, string>> = {
  platform: 'platform',
  path: 'page_path',
  stepId: 'step_id',
  stepIndex: 'step_index',
  variant: 'variant',
  kind: 'kind',
  action: 'action',
  count: 'count',
  code: 'code',
}

/** People copy all the time: one such event of a kind stands for all within this time. */
const RATE_LIMIT_WINDOW_MS = 30_000
const RATE_LIMITED = ['clipboard_copy', 'clipboard_paste']

const COLLECTOR_LIMIT_MS = 8_000

const HOUR_MS = 3_600_000
/** A little less than whole days: people come back at about the same hour. */
const RETURN_MILESTONES = [
  { type: 'day_1_return', afterMs: 20 * HOUR_MS },
  { type: 'day_7_return', afterMs: 6.5 * 24 * HOUR_MS },
  { type: 'day_30_return', afterMs: 29 * 24 * HOUR_MS },
]

interface AnalyticsState {
  clientId?: string
  lastRunVersion?: string
  firstLaunchAt?: number
  retentionFired: string[]
  lastCaptureHealthDay?: string
}

const store = new PersistedStore<AnalyticsState>('analytics', { retentionFired: [] })

interface CollectorKeys {
  measurementId: string
  apiSecret: string
}

/** Undefined until the backend was asked, null once it has none. */
let collectorKeys: CollectorKeys | null | undefined
let askingForKeys: Promise<void> | undefined
const lastSentAt = new Map<string, number>()

type Payload = Record<string, string | number>

/** What is sent of an event, cut to size. Events of the pages are typed by promise only. */
function analyticsPayload(event: AnalyticsEvent): Payload {
  const payload: Payload = { type: event.type, platform: 'desktop' }
  if (typeof event.platform === 'string' && event.platform) payload.platform = event.platform
  for (const [field, limit] of Object.entries(TEXT_LIMITS)) {
    const text = event[field]
    if (typeof text === 'string' && text) payload[field] = text.slice(0, limit)
  }
  for (const field of NUMBERS) {
    const number = event[field]
    if (typeof number === 'number' && Number.isFinite(number)) payload[field] = number
  }
  return payload
}

function isRateLimited(event: AnalyticsEvent, now: number): boolean {
  if (!RATE_LIMITED.includes(event.type)) return false
  const key = `${event.type}:${event.kind || 'any'}`
  if (now - (lastSentAt.get(key) ?? -Infinity) < RATE_LIMIT_WINDOW_MS) return true
  lastSentAt.set(key, now)
  return false
}

/** The keys of the usage collector are the backend's to give. A failed call is tried again with the next event. */
function ensureGa4Config(): Promise<void> {
  if (collectorKeys !== undefined) return Promise.resolve()
  askingForKeys ??= callBackend<Partial<CollectorKeys> | null>('getGa4MeasurementConfig')
    .then(
      (keys) => {
        collectorKeys = keys?.measurementId && keys.apiSecret ? (keys as CollectorKeys) : null
      },
      () => {},
    )
    .finally(() => (askingForKeys = undefined))
  return askingForKeys
}

async function sendGa4Mp(payload: Payload): Promise<void> {
  const name = Object.hasOwn(GA4_NAME, payload.type!) ? GA4_NAME[payload.type!] : undefined
  if (!collectorKeys || !name) return
  const params = Object.fromEntries(
    Object.entries(payload)
      .filter(([field]) => Object.hasOwn(PARAMETER_NAMES, field))
      .map(([field, value]) => [PARAMETER_NAMES[field], value]),
  )
  const keys = new URLSearchParams({
    measurement_id: collectorKeys.measurementId,
    api_secret: collectorKeys.apiSecret,
  })
  const response = await fetch(`${USAGE_COLLECTOR_URL}?${keys}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ client_id: clientId(), events: [{ name, params }] }),
    signal: AbortSignal.timeout(COLLECTOR_LIMIT_MS),
  })
  await response.arrayBuffer()
}

/** Records an event, unless the user turned that off or there is nowhere to send it. Never fails, is never awaited. */
export async function track(event: AnalyticsEvent): Promise<void> {
  try {
    if (!isBackendConfigured || !getSettings().analyticsEnabled || isRateLimited(event, Date.now())) return
    const payload = analyticsPayload(event)
    callBackend('trackEvent', payload).catch(() => {})
    await ensureGa4Config()
    await sendGa4Mp(payload).catch(() => {})
  } catch (error) {
    console.warn('[analytics] track failed:', error)
  }
}

/** An event that a page sent. */
export function trackEvent(event: AnalyticsEventInput): void {
  void track(event as AnalyticsEvent)
}

/** Says which events come from one installation, and nothing else about it. */
export function clientId(): string {
  const known = store.read().clientId
  if (typeof known === 'string' && known) return known
  const tail = Array.from({ length: 8 }, () => randomInt(36).toString(36)).join('')
  const id = `${Date.now().toString(36)}-${tail}`
  store.update({ clientId: id })
  return id
}

/** Once at each start: updates, people who come back, and whether capture still captures. */
export function trackLaunchLifecycle(captures24h: number, now = Date.now()): void {
  try {
    const { lastRunVersion, firstLaunchAt, retentionFired, lastCaptureHealthDay } = store.read()
    const platform = process.platform
    const firstAt = typeof firstLaunchAt === 'number' ? firstLaunchAt : now
    const today = new Date(now).toISOString().slice(0, 10)
    const reached = RETURN_MILESTONES.filter(
      ({ type, afterMs }) => now - firstAt >= afterMs && !retentionFired.includes(type),
    ).map(({ type }) => type)

    store.update({
      lastRunVersion: DESKTOP_VERSION,
      firstLaunchAt: firstAt,
      retentionFired: [...retentionFired, ...reached],
      lastCaptureHealthDay: today,
    })
    if (lastRunVersion && lastRunVersion !== DESKTOP_VERSION)
      void track({ type: 'update_installed', platform, action: DESKTOP_VERSION })
    for (const type of reached) void track({ type, platform })
    if (lastCaptureHealthDay !== today) void track({ type: 'capture_health', platform, count: captures24h })
  } catch (error) {
    console.warn('[analytics] trackLaunchLifecycle failed:', error)
  }
}

export async function saveOnboardingAnswers(answers: Record<string, unknown>): Promise<void> {
  if (!isBackendConfigured) return
  try {
    await callBackend('saveOnboardingAnswers', answers)
  } catch (error) {
    console.warn('[analytics] saveOnboardingAnswers failed:', error)
  }
}
