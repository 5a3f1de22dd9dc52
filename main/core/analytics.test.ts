import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'

emptyDataFolder()

/** Everything that was sent, by the function or site that it went to. */
let sent: { to: string; body: Record<string, unknown> }[] = []
let collectorKeys: unknown

const bodiesTo = (to: string) => sent.filter((call) => call.to === to).map(({ body }) => body)

async function loadAnalytics() {
  vi.resetModules()
  const { updateSettings } = await import('./settings-store.ts')
  return { ...(await import('./analytics.ts')), updateSettings }
}

beforeEach(() => {
  sent = []
  collectorKeys = { measurementId: 'G-1', apiSecret: 's&1' }
  vi.stubEnv('FIREBASE_API_KEY', 'key')
  vi.stubEnv('FIREBASE_PROJECT_ID', 'project')
  vi.stubGlobal('fetch', async (url: string, { body }: { body: string }) => {
    const { hostname, pathname } = new URL(url)
    const to = hostname === 'us-central1-project.cloudfunctions.net' ? pathname.slice(1) : hostname + pathname
    const content = JSON.parse(body)
    sent.push({ to, body: content.data === undefined ? content : content.data })
    if (to !== 'getGa4MeasurementConfig') return Response.json({ result: null })
    if (collectorKeys instanceof Error) throw collectorKeys
    return Response.json({ result: collectorKeys })
  })
})
afterEach(() => void vi.unstubAllGlobals())

const COLLECTOR = 'www.google-analytics.com/mp/collect'

test('an event goes to the backend and, without the person, to the collector', async () => {
  const { track, clientId } = await loadAnalytics()
  await track({ type: 'sign_in', uid: 'ann', referrer: 'r', stepId: 's'.repeat(100), count: NaN, queryLength: 4 })
  await track({ type: 'something_new' })
  expect(bodiesTo('trackEvent')).toEqual([
    { type: 'sign_in', platform: 'desktop', uid: 'ann', referrer: 'r', stepId: 's'.repeat(64) },
    { type: 'something_new', platform: 'desktop' },
  ])
  expect(bodiesTo(COLLECTOR)).toEqual([
    { client_id: clientId(), events: [{ name: 'login', params: { platform: 'desktop', step_id: 's'.repeat(64) } }] },
  ])
})

test('nothing is sent when the user turned it off, nor without a backend', async () => {
  const { track, updateSettings } = await loadAnalytics()
  updateSettings({ analyticsEnabled: false })
  await track({ type: 'clipboard_copy', kind: 'text' })
  expect(sent).toEqual([])
  updateSettings({ analyticsEnabled: true })
  await track({ type: 'clipboard_copy', kind: 'text' })
  expect(bodiesTo('trackEvent')).toHaveLength(1)

  sent = []
  vi.stubEnv('FIREBASE_PROJECT_ID', '')
  const unconfigured = await loadAnalytics()
  await unconfigured.track({ type: 'app_launch' })
  await unconfigured.saveOnboardingAnswers({ heardAbout: null })
  expect(sent).toEqual([])
})

test('one copy of a kind stands for all within half a minute', async () => {
  const { track } = await loadAnalytics()
  vi.useFakeTimers({ toFake: ['Date'] })
  for (const [kind, seconds] of [
    ['text', 0],
    ['text', 10],
    ['image', 0],
    ['text', 19],
    ['text', 1],
  ] as const) {
    vi.advanceTimersByTime(seconds * 1000)
    await track({ type: 'clipboard_copy', kind })
  }
  vi.useRealTimers()
  expect(bodiesTo('trackEvent').map(({ kind }) => kind)).toEqual(['text', 'image', 'text'])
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

test('launches tell of updates, of days on which people return, and of capture once a day', async () => {
  const { trackLaunchLifecycle } = await loadAnalytics()
  const { PersistedStore } = await import('./persisted-store.ts')
  const start = Date.UTC(2024, 0, 1, 1)
  const launch = (hours: number) => trackLaunchLifecycle(7, start + hours * 3_600_000)
  for (const hours of [0, 1, 21, 22, 7 * 24]) launch(hours)
  new PersistedStore('analytics', {}).update({ lastRunVersion: '3.0.0' })
  launch(7 * 24)
  await until(() =>
    expect(bodiesTo('trackEvent').map(({ type }) => type)).toEqual([
      'capture_health',
      'day_1_return',
      'day_7_return',
      'capture_health',
      'update_installed',
    ]),
  )
})
