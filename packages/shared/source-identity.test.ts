import { describe, expect, test } from 'vitest'
import { KNOWN_APPS, KNOWN_SITES } from './known-apps.ts'
import {
  findKnownApp,
  normalizeSiteDomain,
  resolveSourceIdentity,
  siteDomainFromUrl,
  sourceBadge,
  sourceIconCandidates,
} from './source-identity.ts'

test('every name and bundle identifier means one application', () => {
  const keys = KNOWN_APPS.flatMap(({ bundleIds, aliases }) =>
    [...bundleIds, ...aliases].map((key) => key.toLowerCase()),
  )
  expect(new Set(keys).size).toBe(keys.length)
  expect([KNOWN_APPS.length, KNOWN_SITES.size]).toEqual([45, 34])
})

test.each([
  [{ appName: 'Google Chrome Helper (Renderer)' }, 'Google Chrome'],
  [{ appName: 'slack.exe' }, 'Slack'],
  [{ appName: ' Code ' }, 'Visual Studio Code'],
  [{ appName: 'Something', bundleId: 'COM.APPLE.SAFARI' }, 'Safari'],
  [{ appName: 'constructor' }, undefined],
  [{}, undefined],
])('%j is %s', (recorded, name) => {
  expect(findKnownApp(recorded)?.name).toBe(name)
})

test('only public host names are sites', () => {
  expect(normalizeSiteDomain(' WWW.Example.COM. ')).toBe('www.example.com')
  const invalid = ' . 127.0.0.1 printer.local localhost [::1] example.com:80 a_b.com a..com -a.com a-.com exämple.com'
  for (const host of [...invalid.split(' '), `${'a'.repeat(64)}.com`, `${'a.'.repeat(126)}com`]) {
    expect(normalizeSiteDomain(host)).toBeNull()
  }
  expect(siteDomainFromUrl('https://user@exämple.com:8080/a')).toBe('xn--exmple-cua.com')
  expect(siteDomainFromUrl('file:///etc/hosts')).toBeNull()
})

describe('where a clip came from', () => {
  test('a known site with an application of the same name', () => {
    const identity = resolveSourceIdentity({
      appName: ' Google Chrome ',
      bundleId: 'com.google.Chrome',
      appPath: '/Applications/Google Chrome.app',
      url: 'https://app.slack.com/client',
    })
    expect(identity).toMatchObject({ kind: 'site', label: 'Slack', appName: 'Google Chrome', browser: true })
    expect(identity.badge).toEqual(sourceBadge('Slack', findKnownApp({ appName: 'slack' })))
    expect(identity.appBadge).toEqual({ letter: 'G', bg: '#4285F4', fg: '#FFFFFF' })
    expect(sourceIconCandidates(identity, 'desktop', ' data:image/png;base64,AA== ')).toEqual([
      'clip-media://icon/site?d=app.slack.com',
      'clip-media://icon/app?b=com.google.Chrome&p=%2FApplications%2FGoogle+Chrome.app&n=Google+Chrome',
      'data:image/png;base64,AA==',
    ])
  })

  test('an unknown site, and an application when there is no site', () => {
    const site = resolveSourceIdentity({ url: 'https://www.42.example.org/' })
    expect(site).toMatchObject({
      kind: 'site',
      label: '42.example.org',
      siteDomain: 'www.42.example.org',
      appName: null,
    })
    expect(site.badge?.letter).toBe('4')
    const app = resolveSourceIdentity({ bundleId: 'com.apple.Notes', url: 'file:///a.txt' })
    expect(app).toMatchObject({ kind: 'app', label: 'Notes', badge: { letter: 'N', fg: '#3A2E00' } })
  })

  test('nothing known', () => {
    const none = resolveSourceIdentity({ appName: ' ', url: '' })
    expect(none).toMatchObject({ kind: 'none', label: null, badge: null, browser: false })
    expect(sourceIconCandidates(none, 'desktop', 'data:text/html;base64,AA==')).toEqual([])
  })
})

test('the colour of a label stays the same, however it is written and however long it is', () => {
  expect(sourceBadge(' Acme Notes').bg).toBe(sourceBadge('acme notes').bg)
  // "zzzzzzz" goes beyond 31 bits: a signed hash would find no colour.
  for (const label of ['zzzzzzz', 'ßeta', '', '—']) expect(sourceBadge(label).bg).toMatch(/^#[0-9A-F]{6}$/)
  expect(['ßeta', '', '—', 'www.x.org'].map((label) => sourceBadge(label).letter)).toEqual(['S', '?', '?', 'X'])
})
