import { expect, test } from 'vitest'
import * as clipKind from './clip-kind.ts'
import * as colors from './colors.ts'
import * as entities from './entities.ts'
import * as keyTexts from './key-texts.ts'
import * as mentionedDates from './mentioned-dates.ts'
import * as pageTitles from './page-titles.ts'
import * as provenance from './provenance.ts'
import * as sensitiveContent from './sensitive-content.ts'
import * as sourceIdentity from './source-identity.ts'

const { hslToRgb: _hsl, ...colorRules } = colors
const { entityKindList: _list, entityKindsColumn: _column, ...entityRules } = entities
const { resolveUrlCardTitle: _card, ...titleRules } = pageTitles
const { clipboardFormatsLookConcealed: _formats, isMarkedByPasswordManager: _marks, ...secretRules } = sensitiveContent

/** Every rule that reads text from outside; new exports of these files join by themselves. */
const rules = Object.entries({
  ...clipKind,
  ...provenance,
  ...mentionedDates,
  ...entityRules,
  ...colorRules,
  ...secretRules,
  ...keyTexts,
  ...titleRules,
  siteDomainFromUrl: sourceIdentity.siteDomainFromUrl,
  badgeLetter: sourceIdentity.badgeLetter,
  windowOfMail: (text: string) => provenance.detectProvenance(text, 'Mail', 0, text),
  windowOfChat: (text: string) => provenance.detectProvenance(text, 'Slack', 0, text),
  pageOfTab: (text: string) =>
    pageTitles.inferUrlPageTitleFromBrowserContext('https://a.org', text, 'https://a.org', 'Arc'),
}).filter(([, rule]) => typeof rule === 'function') as [string, (text: string) => unknown][]

const UNITS =
  '\n|\r| |{|<|(|[|@|1|a.|a@|1-|--\n|feat(\r|[a](|<input |Aa |Aa-|From: a <a@|;\n|;  |if \n|invoice |DJN6-|a1b2 |password |1 St |+1 (|from a | - arc'

// A rule that reads the rest of the text again from each of these needs minutes for a copy of 1 MB.
test.each(UNITS.split('|'))('a megabyte of %j passes through every rule', (unit) => {
  // The second length is the longest that the rules with a limit read.
  for (const length of [1_000_000, clipKind.MAX_SCAN]) {
    const text = unit.repeat(Math.ceil(length / unit.length)).slice(0, length)
    for (const [name, rule] of rules) expect(() => rule(text), name).not.toThrow()
  }
})
