import { describe, expect, test } from 'vitest'
import {
  inferUrlPageTitleFromBrowserContext,
  resolveUrlCardTitle,
  titleFromWindowTitle,
  urlsReferToSamePage,
} from './page-titles.ts'

test.each([
  ['Some  Article - YouTube - Google Chrome', 'Some Article'],
  ['Research notes - Knowledge base', 'Research notes'],
  ['Budget — Q3 | GitHub', 'Budget — Q3'],
  ['GitHub', null],
  ['Chrome', null],
  ['A - Google Chrome', null],
  ['  ', null],
  ['word '.repeat(100), 'word '.repeat(40)],
])('the page of %j is %j', (windowTitle, title) => {
  expect(titleFromWindowTitle(windowTitle)).toBe(title)
})

describe('the title of a copied link', () => {
  const link = 'https://example.com/article'
  test.each([
    [
      'the tab shows it',
      'Some Article - YouTube - Google Chrome',
      `${link}?from=feed`,
      'Google Chrome',
      'Some Article',
    ],
    ['the tab shows another page', 'Some Article - Google Chrome', 'https://example.com/', 'Google Chrome', null],
    ['signed by a site, tab unknown', 'Some Article - YouTube', null, 'Firefox', 'Some Article'],
    ['signed by the browser only', 'Some Article - YouTube - Google Chrome', ' ', 'Google Chrome', null],
    ['not from a browser', 'Some Article - YouTube', null, 'Notes', null],
  ])('%s', (_, windowTitle, tabUrl, sourceApp, title) => {
    expect(inferUrlPageTitleFromBrowserContext(link, windowTitle, tabUrl, sourceApp)).toBe(title)
  })

  test('a stored title goes first, and metadata of a wrong type counts as missing', () => {
    const metadata = { sourceWindowTitle: 'Some Article - YouTube', sourceApp: 'Firefox' }
    expect(resolveUrlCardTitle(link, 'row', { ...metadata, pageTitle: ' Stored ' })).toBe('Stored')
    expect(resolveUrlCardTitle(link, 'row', metadata)).toBe('Some Article')
    expect(resolveUrlCardTitle(link, 'row', { ...metadata, sourceWindowTitle: 7 as never })).toBe('row')
  })
})

test.each([
  ['https://www.example.com/a/?x=1#top', 'http://EXAMPLE.com/a', true],
  ['https://example.com/a', 'https://example.com/b', false],
  ['https://youtu.be/abc123XYZ', 'https://www.youtube.com/watch?v=abc123XYZ&t=5', true],
  ['https://www.youtube.com/watch?v=abc123XYZ', 'https://m.youtube.com/shorts/other12', false],
  ['https://www.youtube.com/watch?v=abc123XYZ', 'https://youtube.com/watch', true],
  ['not a link', 'not a link', false],
])('%s and %s show the same page: %s', (a, b, same) => {
  expect(urlsReferToSamePage(a, b)).toBe(same)
})
