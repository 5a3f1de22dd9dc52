/** Everyday names of applications, each with the name that the application itself reports. */
const SOURCE_APP_ALIASES: ReadonlyMap<string, string> = new Map([
  ['finder', 'Finder'],
  ['mail', 'Mail'],
  ['mail.app', 'Mail'],
  ['outlook', 'Outlook'],
  ['gmail', 'Gmail'],
  ['chrome', 'Google Chrome'],
  ['google chrome', 'Google Chrome'],
  ['safari', 'Safari'],
  ['firefox', 'Firefox'],
  ['edge', 'Microsoft Edge'],
  ['microsoft edge', 'Microsoft Edge'],
  ['slack', 'Slack'],
  ['discord', 'Discord'],
  ['teams', 'Microsoft Teams'],
  ['microsoft teams', 'Microsoft Teams'],
  ['telegram', 'Telegram'],
  ['whatsapp', 'WhatsApp'],
  ['messages', 'Messages'],
  ['imessage', 'Messages'],
  ['notes', 'Notes'],
  ['textedit', 'TextEdit'],
  ['vscode', 'Code'],
  ['visual studio code', 'Code'],
  ['code', 'Code'],
  ['cursor', 'Cursor'],
  ['xcode', 'Xcode'],
  ['terminal', 'Terminal'],
  ['iterm', 'iTerm'],
  ['photos', 'Photos'],
  ['preview', 'Preview'],
  ['arc', 'Arc'],
  ['figma', 'Figma'],
  ['notion', 'Notion'],
  ['excel', 'Microsoft Excel'],
  ['word', 'Microsoft Word'],
  ['powerpoint', 'Microsoft PowerPoint'],
  ['spotify', 'Spotify'],
  ['zoom', 'zoom.us'],
])

/** One name for an application however it is written: by its alias, by an alias that it contains, else as given. */
export function normalizeSourceApp(name: string | null | undefined): string | null {
  const trimmed = name?.trim()
  if (!trimmed) return null
  const lower = trimmed.toLowerCase()
  const exact = SOURCE_APP_ALIASES.get(lower)
  if (exact) return exact
  for (const [alias, canonical] of SOURCE_APP_ALIASES) if (lower.includes(alias)) return canonical
  return trimmed
}
