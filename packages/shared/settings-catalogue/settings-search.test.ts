import { expect, test } from 'vitest'
import { editDistance, searchTokens } from './search-words.ts'
import { contextOf } from '../../../test/settings-fixture.ts'
import { searchSettings } from './settings-search.ts'

const find = (query: string, context = contextOf(), limit?: number) =>
  searchSettings(query, 'desktop', context, limit).map((result) =>
    result.kind === 'group' ? result.group.id : result.item.item.id,
  )
const firstRow = (query: string) => find(query).find((id) => id.includes('.'))

test.each([
  ['hotkey', 'paste.globalShortcut'],
  ['dark', 'appearance.theme'],
  ['night', 'appearance.theme'],
  ['password', 'account.signIn'],
  ['1password', 'privacy.passwordManagers'],
  ['how long', 'library.retention'],
  ['start', 'capture.runOnStartup'],
  ['boot', 'capture.runOnStartup'],
  ['trash', 'library.recentlyDeleted'],
  ['undo delete', 'library.recentlyDeleted'],
  ['font size', 'appearance.cardSize'],
  ['beep', 'paste.copySound'],
  ['menu bar', 'appearance.trayIcon'],
  ['plain text', 'paste.plainText'],
  ['incognito', 'capture.pause'],
  ['templates', 'library.snippets'],
  ['credit card', 'privacy.blurSensitive'],
  ['tracking', 'privacy.analytics'],
  ['directions', 'paste.mapsProvider'],
  ['bug', 'help.sendFeedback'],
  ['upgrade', 'help.updates'],
  ['wipe', 'library.clearHistory'],
  ['where are my clips', 'library.databaseLocation'],
  ['darkmode', 'appearance.theme'],
  ['log in', 'account.signIn'],
  ['recieve screnshots', undefined],
  ['screnshots', 'capture.screenshots'],
  ['thmee', 'appearance.theme'],
  ['thme', undefined],
])('"%s" finds %s', (query, expected) => {
  expect(firstRow(query)).toBe(expected)
})

test('what needs an account is found behind the sign-in, once', () => {
  expect(find('recovery code')).toEqual(['account.signIn', 'encryption'])
  expect(searchSettings('recovery code', 'desktop', contextOf())[0]).toMatchObject({
    group: { id: 'account' },
    signInFor: [
      'encryption.unlock',
      'encryption.verifyDevice',
      'encryption.newRecoveryCode',
      'encryption.turnOff',
      'encryption.downloadKey',
    ],
  })
  expect(find('login').filter((id) => id === 'account.signIn')).toHaveLength(1)
  expect(find('recovery code', contextOf({ sync: { userId: 'u1', e2ee: 'unlocked' } }))).toEqual([
    'encryption',
    'encryption.newRecoveryCode',
    'encryption.turnOff',
    'encryption.downloadKey',
  ])
})

test('only what the window shows is found, in its order and number', () => {
  expect(find('instant')).toEqual([])
  expect(find('instant', contextOf({ platform: 'darwin' }))).toEqual(['capture.fastScreenshots'])
  expect(find('overlay').slice(0, 2)).toEqual(['paste.closeOnPaste', 'paste.closeOnCopy'])
  expect(find('clips', contextOf(), 0)).toHaveLength(1)
  expect(find('clips', contextOf(), NaN)).toHaveLength(20)
  expect(find('clips', contextOf(), 1000).length).toBeGreaterThan(20)
  expect(find(' … ')).toEqual([])
})

test('a query is reduced to the words that tell', () => {
  const reduced = ['how do I sign out', 'notes on sync', 'turn on sync', 'the', 'Settings', 'Catégories, pass ties']
  expect(reduced.map((query) => searchTokens(query).join(' '))).toEqual([
    'sign out',
    'note sync',
    'turn on sync',
    'the',
    'setting',
    'category pass tie',
  ])
})

test.each([
  ['theme', 'thmee', 2, 1],
  ['theme', 'them', 2, 1],
  ['kitten', 'sitting', 3, 3],
  ['kitten', 'sitting', 1, 2],
  ['ca', 'abc', 3, 3],
  ['a', 'abcd', 2, 3],
])('from %s to %s, up to %i: %i', (from, to, cap, expected) => {
  expect(editDistance(from, to, cap)).toBe(expected)
})
