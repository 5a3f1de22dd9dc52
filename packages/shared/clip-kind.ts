import type { ClipKind } from './clip.ts'

// The detectors run on every copy, over text from anywhere. Their patterns never read a stretch of text twice:
// blanks at line starts are [ \t]*, not \s* (which runs on over empty lines), and "up to the next …" ends at the line.

/** How much of a text the detectors read: its first pages tell what it is. */
export const MAX_SCAN = 20_000

/** Parts of the names of mail applications, in lower case. */
export const MAIL_APPS = [
  'mail',
  'outlook',
  'gmail',
  'spark',
  'superhuman',
  'hey',
  'airmail',
  'polymail',
  'edison',
  'edison mail',
  'newton',
  'spark mail',
]

/** Parts of the names of chat applications, in lower case. */
export const CHAT_APPS = [
  'slack',
  'discord',
  'microsoft teams',
  'teams',
  'telegram',
  'whatsapp',
  'signal',
  'imessage',
  'messages',
  'skype',
  'mattermost',
  'rocket.chat',
  'line',
  'wechat',
  'snapchat',
  'groupme',
  'threema',
]

/** What a text is. The order of the tests decides where several hold. */
export function detectClipKind(text: string, sourceApp: string | null = null): ClipKind {
  if (!text) return 'text'
  if (/^https?:\/\/\S+$/i.test(text.trim())) return 'url'
  const sample = text.slice(0, MAX_SCAN)
  if (looksLikeCommit(sample)) return 'commit'
  if (looksLikeLog(sample)) return 'log'
  if (looksLikeJson(sample)) return 'json'
  if (looksLikeEmail(sample, sourceApp)) return 'email'
  if (looksLikeReceipt(sample)) return 'receipt'
  if (looksLikeChat(sample, sourceApp)) return 'chat'
  if (looksLikeCode(text)) return 'code'
  if (looksLikeMarkdown(sample)) return 'markdown'
  return 'text'
}

const COMMIT_SUBJECT =
  /^(?:feat|fix|chore|docs|refactor|test|perf|build|ci|style|revert)(?:\([^)\n\r\u2028\u2029]+\))?!?:\s/m
const COMMIT_TRAILER = /^(?:Co-Authored-By|Signed-off-by|Reviewed-by|Acked-by|Tested-by):\s/m
const COMMIT_ID = /\b[0-9a-f]{7,40}\b/

export function looksLikeCommit(text: string): boolean {
  return COMMIT_SUBJECT.test(text) || (COMMIT_TRAILER.test(text) && COMMIT_ID.test(text))
}

const LOG_TIME =
  /^[ \t]*(?:\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}:\d{2}|\[\d{4}-\d{2}-\d{2}\s\d{2}:\d{2}:\d{2}\]|\[\d{2}:\d{2}:\d{2}\.\d{3}\])/m
const LOG_LEVEL = /\b(?:DEBUG|INFO|WARN|WARNING|ERROR|FATAL|TRACE)\b/i

export function looksLikeLog(text: string): boolean {
  return LOG_TIME.test(text) && LOG_LEVEL.test(text)
}

export function looksLikeJson(text: string): boolean {
  const trimmed = text.trim()
  if (trimmed.length < 2 || trimmed.length > 50_000 || !/^[{[]/.test(trimmed)) return false
  try {
    JSON.parse(trimmed)
    return true
  } catch {
    return false
  }
}

const MAIL_HEADER = /^(?:From|Subject|To|Cc|Bcc|Reply-To|Date|Sent):\s/m
const MAIL_FORWARD = /^-{2,}\s*(?:Original|Forwarded|Begin)\s/m
const MAIL_SIGNATURE = /\n(?:--[ \t]*$|Sent from my (?:iPhone|iPad|Mac|Galaxy|Android device))/m

export function looksLikeEmail(text: string, sourceApp: string | null = null): boolean {
  return (
    isFromApp(sourceApp, MAIL_APPS) || MAIL_HEADER.test(text) || MAIL_FORWARD.test(text) || MAIL_SIGNATURE.test(text)
  )
}

const RECEIPT_SIGNALS = [
  /\binvoice\s*(?:(?:#|no\.?|number)\s*)?[\w-]/i,
  /\breceipt\s*(?:(?:#|no\.?|number)\s*)?[\w-]/i,
  /\border\s*(?:(?:#|no\.?|number)\s*)?[\w-]/i,
  /\bsubtotal\s*[:$]/i,
  /\btotal\s*[:$]\s*(?:\$\s*)?\d/i,
  /\btax\s*[:$]\s*(?:\$\s*)?\d/i,
  /\bamount\s*due\s*[:$]/i,
  /\bthank you for (?:your )?(?:purchase|order|payment)/i,
  /\b(?:visa|mastercard|amex|american express|paypal)\b/i,
  /\bpayment\s*(?:method|received|confirmed)\b/i,
]

export function looksLikeReceipt(text: string): boolean {
  return text.length <= 8_000 && holdsTwoOf(RECEIPT_SIGNALS, text)
}

// "Ada Lovelace  10:32 AM", as chat applications copy a message's head line. Blanks within the line only.
const GAP = String.raw`[^\S\n\r\u2028\u2029]`
const NAME_WORD = String.raw`\p{Lu}[\p{L}\p{N}_.'’-]{1,30}`
const AUTHOR_AND_TIME = `(${NAME_WORD}(?:${GAP}${NAME_WORD})*)${GAP}{2,}\\d{1,2}:\\d{2}${GAP}[AP]M${GAP}*$`
/** A chat message's head line; the first group is its author. */
export const CHAT_AUTHOR_LINE = new RegExp(`^${AUTHOR_AND_TIME}`, 'mu')
const QUOTED_CHAT_AUTHOR_LINE = new RegExp(`^${GAP}*(?:>${GAP}*)?${AUTHOR_AND_TIME}`, 'mu')
/** "#general"; the first group is the channel. */
export const CHANNEL_MENTION = /#(\p{L}[\p{L}\p{N}_-]{1,40})/u
const HANDLE = /@\p{L}[\p{L}\p{N}._-]{1,40}/u
const BRACKETED_TIME = /\[\d{1,2}:\d{2}\s[AP]M\]/

export function looksLikeChat(text: string, sourceApp: string | null = null): boolean {
  if (isFromApp(sourceApp, CHAT_APPS) || QUOTED_CHAT_AUTHOR_LINE.test(text)) return true
  return HANDLE.test(text) && ((text.length < 2_000 && CHANNEL_MENTION.test(text)) || BRACKETED_TIME.test(text))
}

const SCRIPT_LINE = /^#!\/(?:usr\/)?(?:bin|env)\//m
const ARROW_BODY = /=>\s*\{/
// The look-ahead spares most lines the walk through all the words.
const KEYWORD_LINE = new RegExp(
  String.raw`^(?=[a-z#])(?:${[
    'export|import|const|let|var|function|class|interface|type|enum|namespace|package|func|def|elif|foreach|struct',
    'typedef|using|public|private|protected|static|void|return|begin|end|from|where|with|join|create|drop|alter',
    'grant|revoke|select|insert|update|delete|if __name__|#include|#define|#pragma',
  ].join('|')})\b[^=(){:*<";\n\r\u2028\u2029]*[=(){:*<";]`,
  'im',
)
const TWO_LINES_END_WITH_SEMICOLON = /;[ \t]*$[^]*?;[ \t]*$/m

/** Reads the whole text, however long: a long source file may begin with pages of comments. */
export function looksLikeCode(text: string): boolean {
  if (!text.includes('\n')) return false
  // Looking for two characters costs nothing beside a pattern.
  if (text.includes('#!') && SCRIPT_LINE.test(text)) return true
  if (text.includes('=>') && ARROW_BODY.test(text)) return true
  if (KEYWORD_LINE.test(text)) return true
  const brace = text.indexOf('{')
  return brace !== -1 && text.includes('}', brace) && TWO_LINES_END_WITH_SEMICOLON.test(text)
}

const MARKDOWN_SIGNALS = [/^#{1,6}[ \t]+\S/m, /^```/m, /^(?:[-*+]|\d+\.)[ \t]+\S/m]

export function looksLikeMarkdown(text: string): boolean {
  if (text.length > MAX_SCAN) return false
  // In front of the last ")", every link target that has begun also ends: no need to look for its end each time.
  const beforeLastParenthesis = text.slice(0, Math.max(0, text.lastIndexOf(')')))
  return holdsTwoOf(MARKDOWN_SIGNALS, text, /\[[^[\]]+\]\([^)]/.test(beforeLastParenthesis) ? 1 : 0)
}

function holdsTwoOf(signals: readonly RegExp[], text: string, found = 0): boolean {
  return signals.some((signal) => signal.test(text) && ++found >= 2)
}

/** The name only has to contain the word. */
function isFromApp(sourceApp: string | null, words: readonly string[]): boolean {
  const name = sourceApp?.toLowerCase() ?? ''
  return words.some((word) => name.includes(word))
}
