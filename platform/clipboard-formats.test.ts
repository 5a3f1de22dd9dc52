import { expect, it } from 'vitest'
import { isHandedOut } from './clipboard-formats.ts'

const TEXTS = ['text/html', 'text/plain']

it.each([
  ['a text without its HTML', TEXTS, ['text/plain'], true],
  ['no text at all', TEXTS, [], false],
  ['a picture without the text beside it', [...TEXTS, 'image/png'], ['image/png'], true],
  ['the text beside a picture', [...TEXTS, 'image/png'], ['text/plain'], false],
  ['the names of files without their list', ['text/uri-list', 'text/plain'], ['text/plain'], false],
  ['one list of files of two', ['x-special/gnome-copied-files', 'text/uri-list'], ['text/uri-list'], true],
  ['nothing that is ever read', ['application/x-own'], [], true],
])('tells whether a copy is there when its owner hands out %s', (_, offered, given, isThere) => {
  expect(isHandedOut(offered, given)).toBe(isThere)
})
