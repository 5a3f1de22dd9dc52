import type { Person, Provenance } from './clip.ts'
import { CHANNEL_MENTION, CHAT_AUTHOR_LINE, detectClipKind, MAX_SCAN } from './clip-kind.ts'
import { extractMentionedDates } from './mentioned-dates.ts'

/** What a text is and, where the text or the window it was copied from says so, who wrote it to whom. */
export function detectProvenance(
  text: string,
  sourceApp: string | null = null,
  now = Date.now(),
  windowTitle: string | null = null,
): Provenance {
  const provenance: Provenance = { kind: detectClipKind(text, sourceApp) }
  const sample = text.slice(0, MAX_SCAN)
  const title = windowTitle?.trim()
  if (provenance.kind === 'email') {
    Object.assign(provenance, parseEmailHeaders(sample))
    if (title) addMailWindow(provenance, title)
  } else if (provenance.kind === 'chat') {
    Object.assign(provenance, parseChatMessage(sample))
    if (title && !provenance.channel) addChatWindow(provenance, title, sourceApp)
  }
  const mentionedDates = extractMentionedDates(text, now)
  if (mentionedDates.length > 0) provenance.mentionedDates = mentionedDates
  return provenance
}

const MAIL_WINDOW_END = /[-—]\s*(?:Mail|Outlook|Gmail|Spark|Superhuman|Airmail|Hey)$/i

function addMailWindow(provenance: Provenance, title: string): void {
  if (!provenance.subject) {
    const subject = title.replace(MAIL_WINDOW_END, '').trim()
    if (subject && subject.length < 200) provenance.subject = subject
  }
  if (!provenance.sender) {
    const sender = parseSenderFromWindowTitle(title)
    if (sender) provenance.sender = sender
  }
}

const CHANNEL_IN_TITLE = /#([\p{L}\p{N}_-]{1,40})/u
const CHAT_WINDOW_END = /\s[-—]\s*(?:Slack|Discord|Teams|Telegram|WhatsApp)$/i

function addChatWindow(provenance: Provenance, title: string, sourceApp: string | null): void {
  const named = CHANNEL_IN_TITLE.exec(title)?.[1]
  if (named) {
    provenance.channel = named
  } else if (/slack|discord|teams/i.test(sourceApp ?? '')) {
    const channel = title.replace(CHAT_WINDOW_END, '').trim()
    if (channel && channel.length < 80 && !/[\n\r]/.test(channel)) provenance.channel = channel
  }
}

/** Sender, recipient and subject from the head lines of an e-mail, each only when there. */
export function parseEmailHeaders(text: string): Pick<Provenance, 'sender' | 'recipient' | 'subject'> {
  const headers: Pick<Provenance, 'sender' | 'recipient' | 'subject'> = {}
  const from = /^From:[ \t]*(\S.*)/m.exec(text)?.[1]?.trimEnd()
  const to = /^To:[ \t]*(\S.*)/m.exec(text)?.[1]?.trimEnd()
  const subject = /^Subject:[ \t]*(\S.*)/m.exec(text)?.[1]?.trimEnd()
  if (from) headers.sender = splitAddress(from) ?? parsePerson(from)
  if (to) headers.recipient = splitAddress(to) ?? parsePerson(to)
  if (subject) headers.subject = subject
  return headers
}

/** Reads "Ada Lovelace <ada@example.com>", an address alone, or a name alone. */
export function parsePerson(raw: string): Person {
  const text = raw.replaceAll('"', '').trim()
  const split = splitAddress(text)
  if (split) return split
  const domain = addressDomain(text)
  return domain && /[^.]\../.test(domain) ? { email: text } : { name: text }
}

/** The name and the address of a text that ends in an address in angle brackets, else none. */
function splitAddress(text: string): Person | null {
  const open = text.lastIndexOf('<')
  if (open === -1 || !text.endsWith('>')) return null
  const email = text.slice(open + 1, -1)
  if (!addressDomain(email)) return null
  const name = text.slice(0, open).trim()
  return name ? { name, email } : { email }
}

/** What stands behind the only "@" of a text without blanks; empty when the text is no address. */
function addressDomain(text: string): string {
  const at = text.indexOf('@')
  return at > 0 && at === text.lastIndexOf('@') && !/\s/.test(text) ? text.slice(at + 1) : ''
}

/** Author and channel of a copied chat message, each only when there. */
export function parseChatMessage(text: string): Pick<Provenance, 'sender' | 'channel'> {
  const message: Pick<Provenance, 'sender' | 'channel'> = {}
  const name = CHAT_AUTHOR_LINE.exec(text)?.[1]
  const channel = CHANNEL_MENTION.exec(text)?.[1]
  if (name) message.sender = { name }
  if (channel) message.channel = channel
  return message
}

const NAME_END = String.raw`[\p{L}\p{N}_.'’-]+`
const NAMES = String.raw`\p{Lu}${NAME_END}(?:\s+\p{Lu}${NAME_END})*`
const SENDER_IN_TITLE = [
  new RegExp(String.raw`^(${NAMES})\s*[-—]\s`, 'u'),
  new RegExp(String.raw`\bfrom\s+(\p{L}${NAME_END}(?:\s+\p{L}${NAME_END})*)`, 'iu'),
  new RegExp(String.raw`^(${NAMES})\s*\(`, 'u'),
]

/** The person that a mail window's title names: "Ada Lovelace — …", "… from Ada Lovelace", "Ada Lovelace (…". */
export function parseSenderFromWindowTitle(title: string): { name: string } | null {
  const trimmed = title.trim()
  for (const pattern of SENDER_IN_TITLE) {
    const name = pattern.exec(trimmed)?.[1]
    if (name) return { name }
  }
  return null
}
