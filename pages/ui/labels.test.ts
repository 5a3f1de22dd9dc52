import { describe, expect, test } from 'vitest'
import { isPreviewDuplicateOfTitle, shortPath } from '../overlay/card/card-texts.ts'
import { interpretSeparator } from './paste-separator.ts'
import { getPlatformLabel, shortDeviceName } from './device-labels.ts'
import { formatDuration, formatRelativeTime } from './formats.ts'
import { placeBeside } from './popover.tsx'
import { formatShortcutSymbols, shortcutLabel } from './shortcut-labels.ts'
import { getSourceAppGradientClass } from './source-colors.ts'

test.each([
  [formatDuration(65), '1:05'],
  [formatDuration(3600), '1:00:00'],
  [formatDuration(Number.NaN), ''],
  [formatRelativeTime(1000, 500), 'Just now'],
  [formatRelativeTime(0, 90_000), '1m ago'],
  [formatRelativeTime(0, 25 * 3600_000), '1d ago'],
  [shortcutLabel('CommandOrControl+Shift+V'), 'Ctrl+Shift+V'],
  [shortcutLabel(''), 'Ctrl+Shift+V'],
  [formatShortcutSymbols('CommandOrControl+Shift+V', true), '⌘⇧V'],
  [formatShortcutSymbols('CommandOrControl+Option+V', false), 'Ctrl+Alt+V'],
  [shortDeviceName('a-host-of-20-letters (linux)'), 'a-host-of-20…'],
  [getPlatformLabel('ios'), 'iPhone'],
  [shortPath('/home/robin/Documents/letters/spring.txt'), '…/spring.txt'],
  [shortPath('C:\\Users\\robin\\a-very-long-name-of-a-file.txt', 12), '…/a-very-lo…'],
  [interpretSeparator('\\n---\\n'), '\n---\n'],
  [interpretSeparator(''), '\n'],
])('writes %s', (written, wanted) => expect(written).toBe(wanted))

test('knows a preview that only says the title again', () => {
  expect(isPreviewDuplicateOfTitle('Dear  Robin,…', 'Dear Robin,\nthe invoice')).toBe(true)
  expect(isPreviewDuplicateOfTitle('', 'anything')).toBe(false)
})

test('gives an application one colour, known or not', () => {
  expect(getSourceAppGradientClass(' Slack ')).toBe('band-plum')
  expect(getSourceAppGradientClass('Unheard Of')).toBe(getSourceAppGradientClass('unheard of'))
  expect(getSourceAppGradientClass(' ')).toBeNull()
})

describe('a menu in a low window', () => {
  const room = { width: 1000, height: 310 }
  const opener = (top: number) => ({ left: 900, top, right: 930, bottom: top + 30 })
  test.each([
    ['fits below', { width: 180, height: 200 }, opener(10), { top: 46 }],
    ['goes above', { width: 180, height: 200 }, opener(250), { top: 44 }],
    ['lies over its opener and scrolls', { width: 180, height: 900 }, opener(140), { top: 6, maxHeight: 298 }],
  ])('%s', (_, size, at, place) => {
    expect(placeBeside(at, size, room)).toMatchObject({ left: 814, ...place })
  })
})
