import { randomInt } from 'node:crypto'
import { callAnonymously } from './backend-functions.ts'
import { isBackendConfigured, USAGE_COLLECTOR_URL } from './configuration.ts'
import { PersistedStore } from './persisted-store.ts'
import { getSettings } from './settings-store.ts'

/** All that is counted. The settings name each of these to the user: add none without its words there. */
export type AnalyticsEvent =
  | { type: 'app_launch' | 'overlay_open' | 'search_performed' }
  | { type: 'ai_action'; action: string }
  | { type: 'sync_event'; kind: 'push' }
  | { type: 'sync_event'; kind: 'error'; code: 'push_failed' }

const COLLECTOR_LIMIT_MS = 8_000

const store = new PersistedStore<{ clientId?: string }>('analytics', {})

interface CollectorKeys {
  measurementId: string
  apiSecret: string
}

/** Undefined until the backend was asked, null once it has none. */
let collectorKeys: CollectorKeys | null | undefined
let askingForKeys: Promise<void> | undefined

/** The keys of the usage collector are the backend's to give. A failed call is tried again with the next event. */
function ensureGa4Config(): Promise<void> {
  if (collectorKeys !== undefined) return Promise.resolve()
  askingForKeys ??= callAnonymously<Partial<CollectorKeys> | null>('getGa4MeasurementConfig')
    .then(
      (keys) => {
        collectorKeys = keys?.measurementId && keys.apiSecret ? (keys as CollectorKeys) : null
      },
      () => {},
    )
    .finally(() => (askingForKeys = undefined))
  return askingForKeys
}

async function sendGa4Mp(name: string, params: object): Promise<void> {
  if (!collectorKeys) return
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

/** Counts an event, unless the user turned that off or there is nowhere to send it. Never fails, is never awaited. */
export async function track({ type, ...details }: AnalyticsEvent): Promise<void> {
  try {
    if (!isBackendConfigured || !getSettings().analyticsEnabled) return
    const params = { platform: process.platform, ...details }
    callAnonymously('trackEvent', { type, ...params }).catch(() => {})
    await ensureGa4Config()
    await sendGa4Mp(type, params).catch(() => {})
  } catch (error) {
    console.warn('[analytics] track failed:', error)
  }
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
