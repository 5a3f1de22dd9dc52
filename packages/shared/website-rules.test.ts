import { expect, test } from 'vitest'
import {
  captureRulesFromPartial,
  normalizeWebsiteDomain,
  shouldIgnoreWebsiteCapture,
  websiteMatchesDomain,
} from './website-rules.ts'

test.each([
  [' https://WWW.Example.com/a?b ', 'example.com'],
  ['example.com:8080', 'example.com'],
  ['www.exa mple.com/x', 'exa mple.com'],
  ['*.bank.com', 'bank.com'],
  ['https://*.Bank.com/login', 'bank.com'],
  ['localhost', null],
  ['  ', null],
])('the rule %j means %j', (input, expected) => {
  expect(normalizeWebsiteDomain(input)).toBe(expected)
})

test('a rule covers its domain and what lies beneath, nothing beside or above', () => {
  const hosts = ['example.com', 'www.example.com', 'a.b.example.com', 'badexample.com', 'example.com.evil.org']
  expect(hosts.filter((host) => websiteMatchesDomain(host, 'www.Example.com'))).toEqual(hosts.slice(0, 3))
  expect(websiteMatchesDomain('example.com', 'mail.example.com')).toBe(false)
})

test.each([
  ['blocklist', ['bank.com'], 'https://my.bank.com/x', true],
  ['blocklist', ['bank.com'], 'https://news.org', false],
  ['blocklist', ['bank.com'], 'file:///bank.com', false],
  ['blocklist', ['bank.com'], undefined, false],
  ['allowlist', [], 'https://news.org', false],
  ['allowlist', ['bank.com'], 'https://news.org', true],
  ['allowlist', ['bank.com'], 'https://bank.com', false],
  ['allowlist', ['bank.com'], null, false],
  ['allowlist', ['nodot'], 'https://nodot.org', true],
] as const)('a %s of %j: a copy from %s is ignored: %s', (websiteCaptureMode, domains, url, expected) => {
  const rules = { websiteCaptureMode, blockedWebsites: [...domains], allowedWebsites: [...domains] }
  expect(shouldIgnoreWebsiteCapture(url, rules)).toBe(expected)
})

test('rules from the cloud are complete whatever they were', () => {
  const none = { websiteCaptureMode: 'blocklist', blockedWebsites: [], allowedWebsites: [] }
  expect(
    [null, 'x', { websiteCaptureMode: 'ALLOWLIST', blockedWebsites: 'a.com' }].map(captureRulesFromPartial),
  ).toEqual([none, none, none])
  expect(captureRulesFromPartial({ websiteCaptureMode: 'allowlist', allowedWebsites: ['a.com', ' ', 3] })).toEqual({
    ...none,
    websiteCaptureMode: 'allowlist',
    allowedWebsites: ['a.com'],
  })
})
