import type { SettingsPlatform } from '../settings-platforms.ts'
import {
  availableFor,
  groupsForPlatform,
  itemsForGroup,
  resolve,
  resolveSettingCopy,
  sectionOf,
  signInRow,
  type ResolvedSetting,
} from './resolve-settings.ts'
import { containsPhrase, phraseOf, searchTokens, tokenQuality, tokensWithCompounds } from './search-words.ts'
import type { SettingItem, SettingsGroup } from './setting-item.ts'
import { getSettingsGroup, lookups, SETTINGS_ITEMS } from './settings-catalogue.ts'
import type { SettingsContext } from './settings-context.ts'

export type SettingsSearchResult =
  | { kind: 'group'; group: SettingsGroup; score: number }
  | {
      kind: 'item'
      item: ResolvedSetting
      group: SettingsGroup
      score: number
      /** On the sign-in row: the settings found behind it, best first. */
      signInFor?: string[]
    }

const SEARCH_LIMIT_DEFAULT = 20
const SEARCH_LIMIT_MAX = 100
/** Puts a group before a row of its own that matches as well. */
const GROUP_BONUS = 5
/** What cannot be undone never comes first by a hair. */
const DESTRUCTIVE_FACTOR = 0.9

/** What can be found of a row or group: whole phrases, and words that count by where they stand. */
interface Document {
  title: string
  keywords: readonly string[]
  words: readonly { weight: number; tokens: readonly string[] }[]
}

function titleScore(title: string, query: string): number {
  if (title === query) return 100
  if (title.startsWith(query)) return 60
  return containsPhrase(title, query) ? 40 : 0
}

function keywordScore(keyword: string, query: string): number {
  if (keyword === query) return 80
  if (containsPhrase(keyword, query)) return 45
  return keyword.includes(' ') && containsPhrase(query, keyword) ? 35 : 0
}

function scoreFields({ title, keywords, words }: Document, query: readonly string[]): number {
  const phrase = query.join(' ')
  const byTitle = titleScore(phraseOf(title), phrase)
  const byKeyword = Math.max(0, ...keywords.map((keyword) => keywordScore(phraseOf(keyword), phrase)))
  const byPhrase = Math.max(byTitle, byKeyword) + (byTitle > 0 && byKeyword > 0 ? 10 : 0)
  const byToken = query.map((token) =>
    Math.max(...words.map(({ weight, tokens }) => weight * tokenQuality(token, tokens))),
  )
  // One word that is nowhere to be found means that something else was looked for.
  return byToken.includes(0) ? byPhrase : byToken.reduce((sum, one) => sum + one, byPhrase)
}

function scoreGroup({ title, subtitle, keywords }: SettingsGroup, query: readonly string[]): number {
  const words = [
    { weight: 10, tokens: tokensWithCompounds(title) },
    { weight: 6, tokens: keywords.flatMap(tokensWithCompounds) },
    { weight: 3, tokens: searchTokens(subtitle) },
  ]
  return scoreFields({ title, keywords, words }, query)
}

function scoreItem(
  item: SettingItem,
  platform: SettingsPlatform,
  context: SettingsContext,
  query: readonly string[],
): number {
  const { title, subtitle } = resolveSettingCopy(item, platform, context)
  const words = [
    { weight: 10, tokens: tokensWithCompounds(title) },
    { weight: 9, tokens: item.keywords.flatMap(tokensWithCompounds) },
    { weight: 5, tokens: searchTokens(getSettingsGroup(item.group)?.title ?? '') },
    { weight: 4, tokens: searchTokens(subtitle) },
    { weight: 3, tokens: searchTokens(sectionOf(item)?.title ?? '') },
  ]
  return scoreFields({ title, keywords: item.keywords, words }, query) * (item.destructive ? DESTRUCTIVE_FACTOR : 1)
}

/** The settings behind the sign-in that match, best first. */
function findBehindSignIn(platform: SettingsPlatform, context: SettingsContext, query: readonly string[]) {
  return SETTINGS_ITEMS.filter((item) => item.requiresSignIn && availableFor(item, platform, context))
    .map((item) => ({ id: item.id, score: scoreItem(item, platform, context, query) }))
    .filter((found) => found.score > 0)
    .sort((a, b) => b.score - a.score)
}

/** The groups and rows that the window would show for this user and that match, best first. */
export function searchSettings(
  text: string,
  platform: SettingsPlatform,
  context: SettingsContext,
  limit = SEARCH_LIMIT_DEFAULT,
): SettingsSearchResult[] {
  const query = searchTokens(text)
  if (query.length === 0) return []

  const results: SettingsSearchResult[] = []
  for (const group of groupsForPlatform(platform, context)) {
    const ofGroup = scoreGroup(group, query)
    if (ofGroup > 0) results.push({ kind: 'group', group, score: ofGroup + GROUP_BONUS })
    for (const item of itemsForGroup(group.id, platform, context)) {
      const ofItem = item.signInPrompt ? 0 : scoreItem(item.item, platform, context, query)
      if (ofItem > 0) results.push({ kind: 'item', item, group, score: ofItem })
    }
  }

  const signIn = signInRow(platform, context)
  const behind = signIn ? findBehindSignIn(platform, context, query) : []
  const group = signIn && getSettingsGroup(signIn.group)
  if (group && behind[0]) {
    const own = results.findIndex((result) => result.kind === 'item' && result.item.item === signIn)
    const [found] = own < 0 ? [] : results.splice(own, 1)
    results.push({
      kind: 'item',
      item: resolve(signIn, platform, context),
      group,
      score: Math.max(behind[0].score, found?.score ?? 0),
      signInFor: behind.map(({ id }) => id),
    })
  }

  const { itemIndex } = lookups()
  const place = (result: SettingsSearchResult) =>
    result.kind === 'group' ? -1 : (itemIndex.get(result.item.item.id) ?? 0)
  const shown = Number.isFinite(limit)
    ? Math.min(Math.max(Math.floor(limit), 1), SEARCH_LIMIT_MAX)
    : SEARCH_LIMIT_DEFAULT
  return results
    .sort((a, b) => b.score - a.score || a.group.order - b.group.order || place(a) - place(b))
    .slice(0, shown)
}
