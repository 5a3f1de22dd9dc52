import { expect, test } from 'vitest'
import { contextOf } from '../../../test/settings-fixture.ts'
import { applyNavTarget, INITIAL_NAV, navTargetFromLink } from './settings-navigation.ts'

const SIGNED_IN = contextOf({ sync: { userId: 'u1', e2ee: 'locked', hasPasswordAuth: true } })

/** The group, the row shown and what opens, as one text. */
const lead = (link: string, context = contextOf()) => {
  const target = navTargetFromLink(link, context)
  if (!target) return null
  const { group, item, open } = target
  return [group, item, open && (open.kind === 'panel' ? `panel ${open.panel}` : `dialog ${open.item}`)]
    .filter(Boolean)
    .join(', ')
}

test.each([
  ['theme', 'appearance, appearance.theme'],
  ['snippets', 'library, library.snippets, panel snippets'],
  ['feature-requests', 'help, help.featureRequests, panel feature-requests'],
  ['send-feedback', 'help, help.sendFeedback, dialog help.sendFeedback'],
  ['clear-history', 'library, library.clearHistory'],
  ['sign-in', 'account, account.signIn, dialog account.signIn'],
  ['change-password', 'account'],
  ['cloud-sync', 'sync'],
  ['instant-screenshots', 'capture'],
  ['sync', 'sync'],
  ['nothing', 'account'],
])('a link to %s leads a signed-out user to %s', (name, expected) => {
  expect(lead(`/settings?setting=${name}`)).toBe(expected)
})

test('what a link opens depends on what the account has', () => {
  expect(lead('/settings?setting=sign-in', SIGNED_IN)).toBe('account')
  expect(lead('/settings?setting=unlock', SIGNED_IN)).toBe('encryption, encryption.unlock, dialog encryption.unlock')
  expect(lead('/settings?setting=add-device', SIGNED_IN)).toBe('encryption')
  expect(lead('/elsewhere')).toBeNull()
})

test('moving on closes a panel, leaves a dialog open and lets the same row flash again', () => {
  const go = (state: typeof INITIAL_NAV, name: string) =>
    applyNavTarget(state, navTargetFromLink(`/settings?setting=${name}`, contextOf())!)
  const snippets = go(go(INITIAL_NAV, 'send-feedback'), 'snippets')
  expect(snippets).toMatchObject({ panel: 'snippets', dialog: 'help.sendFeedback', highlight: { seq: 2 } })
  const privacy = go(snippets, 'privacy')
  expect(privacy).toMatchObject({ group: 'privacy', panel: null, dialog: 'help.sendFeedback', highlight: null })
  expect(go(privacy, 'snippets').highlight?.seq).toBe(3)
})
