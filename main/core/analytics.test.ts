import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDataFolder } from '../../test/data-folder.ts'

emptyDataFolder()

/** Everything that was sent, by the function or site that it went to. */
let sent: { to: string; body: Record<string, unknown>; headers: object }[] = []
let collectorKeys: unknown

const bodiesTo = (to: string) => sent.filter((call) => call.to === to).map(({ body }) => body)

async function loadAnalytics() {
  vi.resetModules()
  const { updateSettings } = await import('./settings-store.ts')
  const { setBackendSession } = await import('./backend-functions.ts')
  setBackendSession({ token: async () => 'the token of ann', read: async () => null })
  return { ...(await import('./analytics.ts')), updateSettings }
}

beforeEach(() => {
  sent = []
  collectorKeys = { measurementId: 'G-1', apiSecret: 's&1' }
  vi.stubEnv('FIREBASE_API_KEY', 'key')
  vi.stubEnv('FIREBASE_PROJECT_ID', 'project')
  vi.stubGlobal('fetch', async (url: string, { body, headers }: { body: string; headers: object }) => {
    const { hostname, pathname } = new URL(url)
    const to = hostname === 'us-central1-project.cloudfunctions.net' ? pathname.slice(1) : hostname + pathname
    const content = JSON.parse(body)
    sent.push({ to, body: content.data === undefined ? content : content.data, headers })
    if (to !== 'getGa4MeasurementConfig') return Response.json({ result: null })
    if (collectorKeys instanceof Error) throw collectorKeys
    return Response.json({ result: collectorKeys })
  })
})
afterEach(() => void vi.unstubAllGlobals())

const COLLECTOR = 'www.google-analytics.com/mp/collect'

test('an event goes to the backend and to the collector, and neither learns whose it is', async () => {
  const { track, clientId } = await loadAnalytics()
  await track({ type: 'ai_action', action: 'shorten' })
  const { platform } = process
  expect(bodiesTo('trackEvent')).toEqual([{ type: 'ai_action', platform, action: 'shorten' }])
  expect(bodiesTo(COLLECTOR)).toEqual([
    { client_id: clientId(), events: [{ name: 'ai_action', params: { platform, action: 'shorten' } }] },
  ])
  for (const { headers } of sent) expect(headers).toEqual({ 'content-type': 'application/json' })
})

test('nothing is sent when the user turned it off, nor without a backend', async () => {
  const { track, updateSettings } = await loadAnalytics()
  updateSettings({ analyticsEnabled: false })
  await track({ type: 'app_launch' })
  expect(sent).toEqual([])
  updateSettings({ analyticsEnabled: true })
  await track({ type: 'app_launch' })
  expect(bodiesTo('trackEvent')).toHaveLength(1)

  sent = []
  vi.stubEnv('FIREBASE_PROJECT_ID', '')
  const unconfigured = await loadAnalytics()
  await unconfigured.track({ type: 'app_launch' })
  expect(sent).toEqual([])
})

test('the keys of the collector are asked for until the backend has answered', async () => {
  const { track } = await loadAnalytics()
  collectorKeys = new Error('offline')
  await track({ type: 'overlay_open' })
  collectorKeys = {}
  await track({ type: 'overlay_open' })
  await track({ type: 'overlay_open' })
  expect(bodiesTo('getGa4MeasurementConfig')).toHaveLength(2)
  expect(bodiesTo(COLLECTOR)).toEqual([])
})
