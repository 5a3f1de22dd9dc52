import { expect, test } from 'vitest'
import { WEB_SITE_URL } from '../app-constants.ts'
import type { DeviceApproval } from '../sync-records.ts'
import { fillPlaceholders, needsConfirm, resolveConfirmCopy } from './confirm-copy.ts'
import { groupsForPlatform, itemsForGroup, resolve, resolveLearnMore } from './resolve-settings.ts'
import type { SettingItem } from './setting-item.ts'
import { getSettingItem } from './settings-catalogue.ts'
import { conditionHolds, type SettingsContext } from './settings-context.ts'
import { contextOf } from '../../../test/settings-fixture.ts'

const item = (id: string): SettingItem => getSettingItem(id)!
const row = (id: string, context: SettingsContext) => resolve(item(id), 'desktop', context)
/** Group by group, the names of the rows; disabled ones in brackets. */
const shown = (context: SettingsContext, ...groups: string[]) =>
  groups.map((group) =>
    itemsForGroup(group, 'desktop', context)
      .map(({ item: { id }, disabled }) => id.replace(`${group}.`, '').replace(/.+/, disabled ? '($&)' : '$&'))
      .join(' '),
  )

const ALL_GROUPS = 'account sync encryption capture privacy paste ai appearance library help'.split(' ')

const SIGNED_OUT = {
  account: 'signIn',
  sync: 'account.signIn',
  encryption: 'account.signIn',
  capture: 'mode pause runOnStartup screenshots screenRecordings screenshotNotifications linkPreviews maxItemSize',
  privacy:
    'blurSensitive storeSecrets passwordManagers ignoredApps websites ignoredFileTypes ignoredFormats crashReports analytics',
  paste:
    'globalShortcut quickPaste quickPasteSource quickPasteKeys autoPaste pasteQueue pasteQueueKeys copyOnClick pasteOnClick pasteOnEnter plainText multiPasteSeparator closeOnPaste closeOnCopy copySound mapsProvider textExpansion',
  ai: 'smartSearch actions (translateLanguage) imageCaptions (testConnection)',
  appearance: 'theme cardSize trayIcon shelfLayout shelfSize',
  library:
    'snippets collections retention recentlyDeleted export import backup restoreBackup databaseLocation clearHistory',
  help: `sendFeedback featureRequests logs updates autoUpdate version ${WEB_SITE_URL ? 'privacyPolicy terms ' : ''}resetSettings`,
}

test.each([
  ['linux', 'Show in system tray', ['Google Maps'], {}],
  ['win32', 'Show in system tray', ['Google Maps'], {}],
  [
    'darwin',
    'Show in menu bar',
    ['Apple Maps', 'Google Maps'],
    { capture: SIGNED_OUT.capture.replace('screenshots', 'screenshots fastScreenshots') },
  ],
])('a signed-out user on %s sees the settings that work there', (platform, tray, maps, differences) => {
  const context = contextOf({ platform })
  expect(shown(context, ...ALL_GROUPS)).toEqual(Object.values({ ...SIGNED_OUT, ...differences }))
  expect(groupsForPlatform('desktop', context).map(({ id }) => id)).toEqual(ALL_GROUPS)
  expect(row('appearance.trayIcon', context).title).toBe(tray)
  expect(row('paste.mapsProvider', context).options.map(({ label }) => label)).toEqual(maps)
  expect(row('appearance.cardSize', context).options.map(({ label }) => label)).toEqual(['Small', 'Medium', 'Large'])
  expect(row('paste.autoPaste', context).learnMore?.includes('Accessibility')).toBe(platform === 'darwin')
  expect(itemsForGroup('sync', 'desktop', context)[0]?.signInPrompt).toBe(true)
  expect(itemsForGroup('account', 'desktop', context)[0]?.signInPrompt).toBe(false)
})

test('rows come and go with the settings and the build', () => {
  const off = { quickPasteEnabled: false, pasteQueueEnabled: false }
  const context = contextOf({
    settings: { ...off, capturePausedUntil: -1, detectSensitiveContent: false, shelfLayout: 'vertical' },
    expansionAvailable: false,
  })
  const [capture, privacy, paste, appearance] = shown(context, 'capture', 'privacy', 'paste', 'appearance')
  expect(capture).toContain('pause keepCurrent')
  expect(privacy).not.toContain('storeSecrets')
  expect(paste).toMatch(/^globalShortcut quickPaste pasteQueue copyOnClick .*\(textExpansion\)$/)
  expect(appearance).toContain('shelfSide')
  expect(row('paste.textExpansion', context).disabledReason).toBe("This build can't expand snippets as you type")
})

const device = { id: 'phone', deviceName: 'Phone', approval: 'review' } as DeviceApproval

test.each([
  ['off', {}, 'status turnOn', 'Off'],
  ['locked', {}, 'status unlock turnOff', 'Locked'],
  ['locked', { e2eeBlocked: 'keywrap-removed' }, 'status continueWithoutEncryption turnOff', 'Locked'],
  ['unlocked', {}, 'status addDevice newRecoveryCode downloadKey turnOff', 'On'],
  [
    'unlocked',
    { e2eePasswordOnly: true },
    'status verifyDevice (addDevice) (newRecoveryCode) (downloadKey) turnOff',
    'On',
  ],
] as const)('with encryption %s %o the signed-in user sees %s', (e2ee, more, rows, value) => {
  const context = contextOf({
    sync: { userId: 'u1', e2ee, pendingDeviceApprovals: [device], ...more },
    settings: { cloudSyncEnabled: false },
  })
  expect(shown(context, 'encryption')).toEqual([rows])
  expect(row('encryption.status', context).value).toBe(value)
  expect(needsConfirm(item('account.signOut'), context)).toBe(e2ee !== 'off')

  const approvals = { off: '', locked: '', unlocked: ' deviceApprovals' }[e2ee]
  const expected = 'e2eePasswordOnly' in more ? ' (deviceApprovals)' : approvals
  expect(shown(context, 'sync')).toEqual([`cloudSync (universalClipboard) (notifyRemoteCopy)${expected}`])
  expect(row('sync.universalClipboard', context).disabledReason).toBe('Turn on Cloud sync to use this')
})

test('an account has the rows that its kind of sign-in and its rights allow', () => {
  const member = contextOf({ sync: { userId: 'u1' }, hasReferralCode: true })
  expect(shown(member, 'account')).toEqual(['profile signOut deleteAccount'])
  const admin = contextOf({ sync: { userId: 'u1', isAdmin: true, hasPasswordAuth: true }, hasReferralCode: true })
  expect(shown(admin, 'account')).toEqual(['profile changePassword invite signOut deleteAccount'])
  expect(shown(admin, 'help')[0]).toContain('devOnboardingPreview devUpdatePreview devV2Ui')
})

test('without a cloud there is no row for which one is needed', () => {
  const alone = contextOf({ hasAccounts: false })
  const groups = groupsForPlatform('desktop', alone).map(({ id }) => id)
  expect(groups).toEqual(['capture', 'privacy', 'paste', 'ai', 'appearance', 'library', 'help'])
  expect(shown(alone, 'ai')).toEqual(['smartSearch'])
  expect(shown(alone, 'help').join()).not.toContain('Feedback')
})

test('words for the encryption state win over those for the system, and these over those for the platform', () => {
  const layered: SettingItem = {
    ...item('appearance.trayIcon'),
    copyByPlatform: { desktop: { title: 'Platform', subtitle: 'Platform' } },
    copyByOs: { linux: { title: 'System', subtitle: '' } },
    copyByE2ee: { locked: { title: 'State', learnMore: 'State' } },
    learnMore: 'Base',
    learnMoreByPlatform: { desktop: 'Platform' },
    enabledWhen: ['aiOn', 'shelfVertical'],
  }
  expect(resolve(layered, 'desktop', contextOf())).toMatchObject({
    title: 'System',
    subtitle: 'Platform',
    learnMore: 'Platform',
    disabledReason: 'Turn on AI actions to use this',
  })
  const locked = contextOf({ sync: { userId: 'u1', e2ee: 'locked' } })
  expect(resolve(layered, 'desktop', locked)).toMatchObject({ title: 'State', learnMore: 'State' })
  expect(resolveLearnMore(layered, 'ios', undefined)).toBe('Base')
  expect(conditionHolds('unheardOf', contextOf())).toBe(false)
})

test('questions name their numbers and the case at hand', () => {
  expect(fillPlaceholders('{clips}|{count}|{date}', {})).toBe('clips||')
  expect(fillPlaceholders('{clips}, {clips}', { count: 1 })).toBe('1 clip, 1 clip')
  expect(fillPlaceholders('{clips} {date}', { count: 12_345, date: 'May' })).toBe(
    `${(12_345).toLocaleString()} clips May`,
  )

  const retention = (values: object) => resolveConfirmCopy(item('library.retention'), 'desktop', values)?.body
  expect(retention({ count: 3, extras: ['kept', 'unknown', 'cloudMaybe'] })).toBe(
    'This permanently deletes 3 clips from this computer. Pinned and favorite clips are kept. This may also apply to your synced (cloud) history at the next nightly cleanup.',
  )
  expect(retention({ variant: 'nothingLocal' })).toBe('Nothing on this computer will be deleted right now.')
  expect(resolveConfirmCopy(item('library.clearHistory'), 'ios', { count: 2, variant: 'localOnly' })).toEqual({
    title: 'Clear history?',
    body: '2 clips will move to Recently deleted on this device and be erased after 30 days. Pinned clips and favorites stay.',
    confirmLabel: 'Clear 2 clips',
    cancelLabel: 'Cancel',
  })
  expect(resolveConfirmCopy(item('account.deleteAccount'), 'desktop')?.typeToConfirm).toBe('DELETE')
  expect(resolveConfirmCopy(item('appearance.theme'), 'desktop')).toBeUndefined()
})
